import { clamp } from '../../../../../../shared/numbers.ts'
import type { CPResource } from '../../resource.ts'
import { type Clip, clipsOf, keyOf, lengthOf } from '../clips/clip.ts'
import type { ClipPosition } from '../host.ts'
import { timelineDurationMs, timelineLanes } from '../timeline-model.ts'
import { nextLaneNumber } from '../tracks.ts'
import { numberOr } from '../values.ts'
import type { WorkflowScript, WorkflowTrack } from '../workflow-records.ts'
import {
  clipHeightOf,
  type Frame,
  laneHeightOf,
  pixelsOf,
  type Span,
  spanOfClip,
  tickSpacingOf,
  trackWidthOf,
} from './geometry.ts'

/** What the user drags. It is drawn where it would land, and saved when the drag ends. */
export type Dragged =
  | {
      readonly kind: 'clips'
      readonly keys: ReadonlySet<string>
      readonly shiftMs: number
      readonly isCopy: boolean
      /** Target lane of a single clip. Null for several clips, which keep their lanes. */
      readonly laneId: string | null
    }
  | { readonly kind: 'edge'; readonly stepId: string; readonly startMs: number; readonly durationMs: number }
  | { readonly kind: 'card'; readonly resource: CPResource; readonly position: ClipPosition }
  | { readonly kind: 'frame'; readonly frame: Frame }

/**
 * Positions and sizes of the visible part of the timeline. Even a damaged workflow gives only a few screens to draw.
 */
export interface TimelineLayout {
  readonly scale: number
  readonly clipHeight: number
  readonly trackWidth: number
  /** Pixels between two marks of the ruler. */
  readonly tickWidth: number
  readonly ticks: readonly { readonly left: number; readonly timeMs: number }[]
  readonly lanes: readonly DrawnLane[]
  readonly nextLaneNumber: number
  /** Height of all lanes together, in pixels. */
  readonly lanesHeight: number
  /** Height in pixels of the lanes above the view. `below` is that of the lanes below it. */
  readonly above: number
  readonly below: number
  readonly isEmpty: boolean
}

export interface DrawnLane {
  readonly track: WorkflowTrack
  readonly clips: readonly DrawnClip[]
  /** True when the dragged clip or card would land on this lane. */
  readonly isTarget: boolean
  readonly card: (Span & { readonly resource: CPResource }) | null
}

export interface DrawnClip extends Span {
  readonly clip: Clip
  readonly key: string
  readonly state: 'resting' | 'dragging' | 'copy-preview' | 'resizing'
}

export function timelineLayout(
  script: WorkflowScript | null,
  scale: number,
  view: Frame,
  dragged: Dragged | null,
): TimelineLayout {
  const tracks = timelineLanes(script)
  const laneHeight = laneHeightOf(scale)
  const first = clamp(Math.floor(view.top / laneHeight), 0, tracks.length - 1)
  const last = clamp(Math.ceil(view.bottom / laneHeight), first + 1, tracks.length)
  const isInView = ({ left, width }: Span) => left < view.right && left + width > view.left
  const clips = Map.groupBy(
    withoutHidden(drawnClips(script, scale, dragged).filter(isInView)),
    ({ clip }) => clip.data.laneId || 'track_1',
  )
  const target = targetLaneOf(dragged)
  const lengthMs = timelineDurationMs(script)
  return {
    scale,
    clipHeight: clipHeightOf(scale),
    trackWidth: trackWidthOf(lengthMs, scale),
    tickWidth: tickSpacingOf(scale) * scale,
    ticks: ticksIn(view, scale, lengthMs),
    lanes: tracks.slice(first, last).map(track => ({
      track,
      clips: clips.get(track.id) ?? [],
      isTarget: track.id === target,
      card: dragged?.kind === 'card' && track.id === target ? spanOfCard(dragged, scale) : null,
    })),
    nextLaneNumber: nextLaneNumber(tracks),
    lanesHeight: tracks.length * laneHeight,
    above: first * laneHeight,
    below: (tracks.length - last) * laneHeight,
    isEmpty: clipsOf(script).length === 0,
  }
}

/** Returns all clips with their positions. Music comes first, so that steps are drawn over it. */
function drawnClips(script: WorkflowScript | null, scale: number, dragged: Dragged | null): readonly DrawnClip[] {
  const clips = clipsOf(script)
  const ordered = [...clips.filter(({ kind }) => kind === 'audio'), ...clips.filter(({ kind }) => kind === 'step')]
  return besideEachOther(
    ordered.flatMap(clip => drawnDuringDrag(clip, scale, dragged)),
    scale,
  )
}

/**
 * Narrows short clips, which are drawn wider than they are, so that they don't cover the next clip on their lane. Clips
 * that the user drags keep their width.
 */
function besideEachOther(clips: readonly DrawnClip[], scale: number): readonly DrawnClip[] {
  const resting = clips.filter(({ state }) => state === 'resting').sort((one, other) => other.left - one.left)
  const room = new Map<DrawnClip, number>()
  for (const lane of Map.groupBy(resting, ({ clip }) => clip.data.laneId).values()) {
    let [left, nextLeft] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
    for (const drawn of lane) {
      if (drawn.left < left) [left, nextLeft] = [drawn.left, left]
      room.set(drawn, nextLeft - left)
    }
  }
  return clips.map(drawn => {
    const width = Math.min(drawn.width, room.get(drawn) ?? drawn.width)
    return { ...drawn, width: Math.max(width, pixelsOf(lengthOf(drawn.clip), scale)) }
  })
}

/** Leaves out clips that lie under 30 others. They are drawn once the user has moved the upper ones away. */
function withoutHidden(clips: readonly DrawnClip[]): readonly DrawnClip[] {
  const piles = new Map<string, number>()
  const isSeen = ({ clip, left, state }: DrawnClip) => {
    const position = `${clip.data.laneId} ${Math.floor(left / pileWidth)}`
    const above = piles.get(position) ?? 0
    piles.set(position, above + 1)
    return above < maxPile || state !== 'resting'
  }
  return clips.toReversed().filter(isSeen).reverse()
}
const maxPile = 30
/** In pixels. Even at the smallest scale, steps of the shortest length fit here without lying under each other. */
const pileWidth = 54

/** Returns the clip as it is drawn during a drag. A clip that is being copied is drawn twice. */
function drawnDuringDrag(clip: Clip, scale: number, dragged: Dragged | null): readonly DrawnClip[] {
  const key = keyOf(clip)
  const resting = { clip, key, state: 'resting', ...spanOfClip(clip, scale) } as const
  if (dragged?.kind === 'edge' && clip.kind === 'step' && clip.data.id === dragged.stepId) {
    const { startMs, durationMs } = dragged
    const resized: Clip = { kind: 'step', data: { ...clip.data, startMs, durationMs } }
    return [{ clip: resized, key, state: 'resizing', ...spanOfClip(resized, scale, minWidthWhileResizing) }]
  }
  if (dragged?.kind !== 'clips' || !dragged.keys.has(key)) return [resting]
  const movedClip = moved(clip, dragged)
  const drawn = { clip: movedClip, ...spanOfClip(movedClip, scale) }
  if (!dragged.isCopy) return [{ ...drawn, key, state: 'dragging' }]
  return [resting, { ...drawn, key: `copy of ${key}`, state: 'copy-preview' }]
}

const minWidthWhileResizing = 76

function moved(clip: Clip, { shiftMs, laneId }: Extract<Dragged, { readonly kind: 'clips' }>): Clip {
  const position = { startMs: Math.max(0, clip.data.startMs + shiftMs), laneId: laneId ?? clip.data.laneId }
  return clip.kind === 'step'
    ? { kind: 'step', data: { ...clip.data, ...position } }
    : { kind: 'audio', data: { ...clip.data, ...position } }
}

function targetLaneOf(dragged: Dragged | null): string | null {
  if (dragged?.kind === 'card') return dragged.position.laneId
  return dragged?.kind === 'clips' ? dragged.laneId : null
}

/** Returns the position and width of a dragged card, which is at least wide enough for its name. */
function spanOfCard({ resource, position }: Extract<Dragged, { readonly kind: 'card' }>, scale: number) {
  const lengthMs = numberOr(resource.durationMs || resource.meta.durationMs || 900, 900)
  return { resource, left: pixelsOf(position.startMs, scale), width: clamp(pixelsOf(lengthMs, scale), 120, 280) }
}

function ticksIn(view: Frame, scale: number, lengthMs: number): TimelineLayout['ticks'] {
  const spacing = tickSpacingOf(scale)
  const first = Math.max(0, Math.floor(view.left / scale / spacing))
  const last = Math.floor(Math.min(lengthMs, view.right / scale) / spacing)
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => {
    const timeMs = (first + index) * spacing
    return { left: pixelsOf(timeMs, scale), timeMs }
  })
}

/** Returns the keys of the clips that the selection frame touches, also of those out of view. */
export function clipsInFrame(script: WorkflowScript | null, scale: number, frame: Frame): readonly string[] {
  const laneHeight = laneHeightOf(scale)
  const tops = new Map(timelineLanes(script).map(({ id }, index) => [id, index * laneHeight + clipTop]))
  return drawnClips(script, scale, null).flatMap(({ clip, key, left, width }) => {
    const top = tops.get(clip.data.laneId || 'track_1') ?? 0
    const isTouched =
      left < frame.right && left + width > frame.left && top < frame.bottom && top + clipHeightOf(scale) > frame.top
    return isTouched ? key : []
  })
}

/** Pixels from the top of a lane to its clips, border included. */
const clipTop = 4

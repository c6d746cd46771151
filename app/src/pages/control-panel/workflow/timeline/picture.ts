import { clamp } from '../../../../../../shared/numbers.ts'
import type { CPResource } from '../../resource.ts'
import { type Clip, clipsOf, keyOf } from '../clips/clip.ts'
import type { ClipPlace } from '../host.ts'
import { timelineDurationMs, timelineLanes } from '../timeline-model.ts'
import { nextLaneNumber } from '../tracks.ts'
import { numberOr } from '../values.ts'
import type { WorkflowScript, WorkflowTrack } from '../workflow-records.ts'
import {
  clipHeightOf,
  type Frame,
  laneHeightOf,
  narrowest,
  pixelsOf,
  type Span,
  spanOfClip,
  tickSpacingOf,
  trackWidthOf,
} from './geometry.ts'

/** What the pointer holds. It is drawn where it would land, and stored when it is let go. */
export type InHand =
  | {
      readonly kind: 'clips'
      readonly keys: ReadonlySet<string>
      readonly shiftMs: number
      readonly isCopy: boolean
      /** For a single clip; several keep theirs. */
      readonly laneId: string | null
    }
  | { readonly kind: 'edge'; readonly stepId: string; readonly startMs: number; readonly durationMs: number }
  | { readonly kind: 'card'; readonly resource: CPResource; readonly place: ClipPlace }
  | { readonly kind: 'frame'; readonly frame: Frame }

/** The timeline as far as it is in view. Not even a damaged record draws more than a few screens of it. */
export interface TimelinePicture {
  readonly scale: number
  readonly clipHeight: number
  readonly trackWidth: number
  /** Pixels between two marks. */
  readonly tickWidth: number
  readonly ticks: readonly { readonly left: number; readonly timeMs: number }[]
  readonly lanes: readonly DrawnLane[]
  readonly nextLaneNumber: number
  /** All of them together, in pixels. */
  readonly lanesHeight: number
  /** Pixels that the lanes out of view take. */
  readonly above: number
  readonly below: number
  readonly isEmpty: boolean
}

export interface DrawnLane {
  readonly track: WorkflowTrack
  readonly clips: readonly DrawnClip[]
  /** What is held would land here. */
  readonly isTarget: boolean
  readonly card: (Span & { readonly resource: CPResource }) | null
}

export interface DrawnClip extends Span {
  readonly clip: Clip
  readonly key: string
  readonly state: 'resting' | 'dragging' | 'copy-preview' | 'resizing'
}

export function timelinePicture(
  script: WorkflowScript | null,
  scale: number,
  view: Frame,
  inHand: InHand | null,
): TimelinePicture {
  const tracks = timelineLanes(script)
  const laneHeight = laneHeightOf(scale)
  const first = clamp(Math.floor(view.top / laneHeight), 0, tracks.length - 1)
  const last = clamp(Math.ceil(view.bottom / laneHeight), first + 1, tracks.length)
  const isInView = ({ left, width }: Span) => left < view.right && left + width > view.left
  const clips = Map.groupBy(
    withoutHidden(drawnClips(script, scale, inHand).filter(isInView)),
    ({ clip }) => clip.data.laneId || 'track_1',
  )
  const target = targetOf(inHand)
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
      card: inHand?.kind === 'card' && track.id === target ? spanOfCard(inHand, scale) : null,
    })),
    nextLaneNumber: nextLaneNumber(tracks),
    lanesHeight: tracks.length * laneHeight,
    above: first * laneHeight,
    below: (tracks.length - last) * laneHeight,
    isEmpty: clipsOf(script).length === 0,
  }
}

/** Music lies below the steps of its lane. */
function drawnClips(script: WorkflowScript | null, scale: number, inHand: InHand | null): readonly DrawnClip[] {
  const clips = clipsOf(script)
  return [...clips.filter(({ kind }) => kind === 'audio'), ...clips.filter(({ kind }) => kind === 'step')].flatMap(
    clip => faces(clip, scale, inHand),
  )
}

/** Of a whole pile of clips only the uppermost can be told apart. Whoever moves them away comes to the others. */
function withoutHidden(clips: readonly DrawnClip[]): readonly DrawnClip[] {
  const piles = new Map<string, number>()
  const isSeen = ({ clip, left, state }: DrawnClip) => {
    const place = `${clip.data.laneId} ${Math.floor(left / narrowest.step)}`
    const above = piles.get(place) ?? 0
    piles.set(place, above + 1)
    return above < mostInPile || state !== 'resting'
  }
  return clips.toReversed().filter(isSeen).reverse()
}
const mostInPile = 30

/** A clip that is being copied shows twice. */
function faces(clip: Clip, scale: number, inHand: InHand | null): readonly DrawnClip[] {
  const key = keyOf(clip)
  const resting = { clip, key, state: 'resting', ...spanOfClip(clip, scale) } as const
  if (inHand?.kind === 'edge' && clip.kind === 'step' && clip.data.id === inHand.stepId) {
    const { startMs, durationMs } = inHand
    const resized: Clip = { kind: 'step', data: { ...clip.data, startMs, durationMs } }
    return [{ clip: resized, key, state: 'resizing', ...spanOfClip(resized, scale, narrowestWhileResizing) }]
  }
  if (inHand?.kind !== 'clips' || !inHand.keys.has(key)) return [resting]
  const held = moved(clip, inHand)
  const drawn = { clip: held, ...spanOfClip(held, scale) }
  if (!inHand.isCopy) return [{ ...drawn, key, state: 'dragging' }]
  return [resting, { ...drawn, key: `copy of ${key}`, state: 'copy-preview' }]
}

const narrowestWhileResizing = 76

function moved(clip: Clip, { shiftMs, laneId }: Extract<InHand, { readonly kind: 'clips' }>): Clip {
  const place = { startMs: Math.max(0, clip.data.startMs + shiftMs), laneId: laneId ?? clip.data.laneId }
  return clip.kind === 'step'
    ? { kind: 'step', data: { ...clip.data, ...place } }
    : { kind: 'audio', data: { ...clip.data, ...place } }
}

function targetOf(inHand: InHand | null): string | null {
  if (inHand?.kind === 'card') return inHand.place.laneId
  return inHand?.kind === 'clips' ? inHand.laneId : null
}

/** Wide enough for its name, whatever its length. */
function spanOfCard({ resource, place }: Extract<InHand, { readonly kind: 'card' }>, scale: number) {
  const lengthMs = numberOr(resource.durationMs || resource.meta.durationMs || 900, 900)
  return { resource, left: pixelsOf(place.startMs, scale), width: clamp(pixelsOf(lengthMs, scale), 120, 280) }
}

function ticksIn(view: Frame, scale: number, lengthMs: number): TimelinePicture['ticks'] {
  const spacing = tickSpacingOf(scale)
  const first = Math.max(0, Math.floor(view.left / scale / spacing))
  const last = Math.floor(Math.min(lengthMs, view.right / scale) / spacing)
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => {
    const timeMs = (first + index) * spacing
    return { left: pixelsOf(timeMs, scale), timeMs }
  })
}

/** The clips that a frame drawn by the user touches, also those out of view. */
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

/** Below the upper edge of its lane, border included. */
const clipTop = 4

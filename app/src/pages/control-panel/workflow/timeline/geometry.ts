import { clamp } from '../../../../../../shared/numbers.ts'
import { type Clip, lengthOf } from '../clips/clip.ts'
import { WORKFLOW_TIMELINE_DEFAULT_PX_PER_MS } from '../ui-keys.ts'
import { numberOr } from '../values.ts'

/** Sizes in pixels, which `workflow.css` repeats. In all functions `scale` means pixels per millisecond. */
export const labelWidth = 86
export const rulerHeight = 28
const clipMargin = 8

const scaleBounds = [0.04, 0.5] as const

export function boundedScale(scale: unknown): number {
  return clamp(numberOr(scale, 0) || WORKFLOW_TIMELINE_DEFAULT_PX_PER_MS, ...scaleBounds)
}

/** Returns the scale after one notch of the mouse wheel. Null when it is at its limit. */
export function zoomedScale(scale: number, wheelDelta: number): number | null {
  const zoomed = clamp(scale * (wheelDelta < 0 ? 1.12 : 0.88), ...scaleBounds)
  return Math.abs(zoomed - scale) < 0.001 ? null : zoomed
}

export function pixelsOf(milliseconds: number, scale: number): number {
  return Math.round(milliseconds * scale)
}

export function zoomOf(scale: number): number {
  return clamp(scale / WORKFLOW_TIMELINE_DEFAULT_PX_PER_MS, 0.75, 2.4)
}

export function clipHeightOf(scale: number): number {
  return Math.round(72 + 10 * zoomOf(scale))
}

export function laneHeightOf(scale: number): number {
  return clipHeightOf(scale) + clipMargin
}

export function trackWidthOf(lengthMs: number, scale: number): number {
  return Math.max(1600, pixelsOf(lengthMs, scale))
}

/** Milliseconds between two marks of the ruler. */
export function tickSpacingOf(scale: number): number {
  if (scale >= 0.18) return 500
  return scale >= 0.08 ? 1000 : 5000
}

/** Horizontal position and width on a lane, in pixels. */
export interface Span {
  readonly left: number
  readonly width: number
}

const minClipWidths = { step: 108, audio: 180 } as const

export function spanOfClip(clip: Clip, scale: number, minWidth: number = minClipWidths[clip.kind]): Span {
  return { left: pixelsOf(clip.data.startMs, scale), width: Math.max(minWidth, pixelsOf(lengthOf(clip), scale)) }
}

/** Returns where a clip is drawn on its lane. */
export function spanOnPage({ style }: HTMLElement): Span {
  return { left: Number.parseFloat(style.left), width: Number.parseFloat(style.width) }
}

/** A rectangle on the lanes, in pixels from their top left corner. */
export interface Frame {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

export function frameBetween(one: Point, other: Point): Frame {
  return {
    left: Math.min(one.x, other.x),
    top: Math.min(one.y, other.y),
    right: Math.max(one.x, other.x),
    bottom: Math.max(one.y, other.y),
  }
}

export interface Point {
  readonly x: number
  readonly y: number
}

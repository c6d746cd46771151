import { clamp } from '../../../../../../shared/numbers.ts'

/** Milliseconds of one scroll step. `partOfStep` gives the distance for other intervals. */
export const stepMs = 33

/** A position in the scrolled content, and the visible part of that content. In pixels. */
interface ScrolledPosition {
  readonly x: number
  readonly scrollLeft: number
  readonly width: number
}

/**
 * Returns how far the view scrolls towards the playhead in one step: slowly near its edges, all the way when the
 * playhead is far out of view.
 */
export function stepTowards({ x, scrollLeft, width }: ScrolledPosition): number {
  const [beyond, before] = [x - (scrollLeft + width - 140), scrollLeft + 120 - x]
  if (beyond > width || before > width) return x - 120 - scrollLeft
  if (beyond > 0) return slowStep(beyond)
  return before > 0 ? -slowStep(before) : 0
}

/** Returns how far the view scrolls vertically in one step, in the same way. `distance` is what is left to scroll. */
export function stepAlong(distance: number, viewHeight: number): number {
  if (Math.abs(distance) > viewHeight) return distance
  return Math.sign(distance) * Math.min(Math.abs(distance), Math.ceil(slowStep(Math.abs(distance))))
}

/**
 * Returns how far the view scrolls in one step when something is dragged to within `zone` pixels of its edge, or
 * beyond.
 */
export function stepAtEdge(position: number, from: number, to: number, zone: number): number {
  if (position > to - zone) return slowStep(position - (to - zone))
  return position < from + zone ? -slowStep(from + zone - position) : 0
}

function slowStep(overflow: number): number {
  return clamp(overflow * 0.18, 2, 36)
}

/**
 * Returns how many pixels to scroll after `elapsedMs`. At least one, because browsers drop fractions, and because a
 * frame's timestamp can lie before the event that requested the frame. At most three steps, so that the view doesn't
 * jump after a pause.
 */
export function partOfStep(step: number, elapsedMs: number): number {
  const part = step * clamp(elapsedMs / stepMs, 0.01, 3)
  return part < 0 ? Math.floor(part) : Math.ceil(part)
}

import { clamp } from '../../../../../../shared/numbers.ts'

/** Milliseconds of one step. At other times the way is shorter or longer. */
export const stepMs = 33

/** A view and a place in it, in pixels of its content. */
interface Place {
  readonly x: number
  readonly scrollLeft: number
  readonly width: number
}

/** How far the view follows the playhead in one step: gently, unless it is out of sight altogether. */
export function stepTowards({ x, scrollLeft, width }: Place): number {
  const [beyond, before] = [x - (scrollLeft + width - 140), scrollLeft + 120 - x]
  if (beyond > width || before > width) return x - 120 - scrollLeft
  if (beyond > 0) return gentle(beyond)
  return before > 0 ? -gentle(before) : 0
}

/** The same where something is dragged to an edge, or beyond it. `zone`: how near that is. */
export function stepAtEdge(place: number, from: number, to: number, zone: number): number {
  if (place > to - zone) return gentle(place - (to - zone))
  return place < from + zone ? -gentle(from + zone - place) : 0
}

function gentle(overflow: number): number {
  return clamp(overflow * 0.18, 2, 36)
}

/**
 * Whole pixels, since browsers drop the rest. After a pause the view does not leap. A frame counts from its beginning,
 * which can lie before the event that asked for it: the view still goes on.
 */
export function partOfStep(step: number, elapsedMs: number): number {
  const part = step * clamp(elapsedMs / stepMs, 0.01, 3)
  return part < 0 ? Math.floor(part) : Math.ceil(part)
}

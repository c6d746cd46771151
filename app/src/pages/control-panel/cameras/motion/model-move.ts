import { waitFor, waitUntil } from '../../../../../../shared/async/exact-wait.ts'
import { longestOwnMove } from '../../../../../../shared/own-moves.ts'
import type { Result } from '../../../../../../shared/results.ts'
import { seenLate } from '../../../../services/late-answer.ts'
import { vtsEngine } from '../../settings/vts-engine.ts'
import {
  between,
  distance,
  frameRhythm,
  frameThreshold,
  isWithin,
  type ModelPlacement,
  restingDistance,
  unseenDistance,
} from '../placement.ts'
import type { CameraExpressions } from './camera-expressions.ts'
import type { SeenModel } from './seen-model.ts'

export interface ModelMove {
  readonly from: ModelPlacement
  /** False when `from` is only what was known last. */
  readonly isSeen: boolean
  readonly to: ModelPlacement
  readonly seconds: number
  /** On while the model moves. If others were on before, those come back afterwards. */
  readonly expressions: readonly string[]
}

export interface MoveEnd {
  /** What VTube Studio says to the move. One that takes no time does not wait for it. */
  readonly answer: Promise<Result>
}

interface MoveParts {
  readonly model: SeenModel
  readonly expressions: CameraExpressions
}

/** Settles when the model stands where it should, or soon after the sign went up. */
export async function carryOut(
  move: ModelMove,
  { model, expressions }: MoveParts,
  stop: AbortSignal,
): Promise<MoveEnd> {
  if (stop.aborted) return { answer: nothingToDo }
  const { from, to, seconds } = move
  const isThere = move.isSeen && isWithin(distance(from, to), unseenDistance)
  if (isThere && move.expressions.length === 0) return { answer: nothingToDo }
  const seen = (answer: Promise<Result>) => answer.then(result => confirmed(result, { model, to, stop }))
  if (!isThere && seconds <= 0) return { answer: seen(model.move(to, 0)) }

  // Both look at the expressions in turn, and the move waits for neither
  const hasExpressions = move.expressions.length > 0
  const earlier = hasExpressions ? expressions.active() : null
  const showing = hasExpressions ? expressions.add(move.expressions) : null
  const answer = isThere ? nothingToDo : seconds <= longestOwnMove ? glide(model, move, stop) : film(model, move, stop)
  await answer
  if (isThere) {
    await showing
    await waitFor(seconds * 1000, stop)
  }
  const before = (await earlier) ?? []
  const restoring = !stop.aborted && before.length > 0 ? expressions.restore(before) : null
  if (isThere) await restoring
  return { answer: seen(answer) }
}

const nothingToDo: Promise<Result> = Promise.resolve({ success: true })

interface Aim {
  readonly model: SeenModel
  readonly to: ModelPlacement
  readonly stop: AbortSignal
}

export async function confirmed(result: Result, { model, to, stop }: Aim): Promise<Result> {
  if (result.success) return result
  const isThere = (place: ModelPlacement) => isWithin(distance(place, to), restingDistance)
  const place = await seenLate(
    result,
    () => model.look(),
    isThere,
    () => stop.aborted,
  )
  return place ? { success: true } : result
}

/** VTube Studio moves the model by itself. */
async function glide(model: SeenModel, { to, seconds }: ModelMove, stop: AbortSignal): Promise<Result> {
  const answer = await model.move(to, seconds)
  await waitFor(seconds * 1000, stop)
  const everyMs = Math.min(90, Math.max(45, Math.round(Math.max(0.1, seconds) * 100)))
  const limitMs = Math.max(240, seconds * 1000 + 280)
  if (!(await untilAtRest(model, { everyMs, limitMs }, stop))) model.remember(to)
  return answer
}

/**
 * Sends a place for each frame. Each is taken from the time that has passed, and not from the number of frames, so that a
 * busy machine leaves some out and the others still lie on the way.
 */
async function film(model: SeenModel, { from, to, seconds }: ModelMove, stop: AbortSignal): Promise<Result> {
  const rhythm = frameRhythm(vtsEngine.getInterval())
  const durationMs = seconds * 1000
  const threshold = frameThreshold(distance(from, to), durationMs, rhythm.everyMs)
  const start = performance.now()
  let last = from
  for (let passedMs = 0; passedMs < durationMs; ) {
    const nextFrame = (Math.floor(passedMs / rhythm.everyMs) + 1) * rhythm.everyMs
    await waitUntil(start + Math.min(nextFrame, durationMs), stop)
    if (stop.aborted) return nothingToDo
    passedMs = performance.now() - start
    const place = between(from, to, Math.min(passedMs / durationMs, 1))
    if (passedMs >= durationMs || isWithin(distance(last, place), threshold)) continue
    last = place
    void model.follow(place, rhythm.seconds)
  }
  return model.follow(to, 0)
}

export interface Patience {
  readonly limitMs: number
  readonly everyMs: number
}

/** Where the model has come to rest, or where it was seen last when the time is over. Null when it cannot be seen. */
export async function untilAtRest(
  model: SeenModel,
  { limitMs, everyMs }: Patience,
  stop: AbortSignal,
): Promise<ModelPlacement | null> {
  const end = performance.now() + limitMs
  let last = await model.look()
  if (!last) {
    await waitFor(Math.min(everyMs, limitMs), stop)
    return model.look()
  }
  while (performance.now() < end && !stop.aborted) {
    await waitFor(everyMs, stop)
    const place = await model.look()
    if (!place) continue
    if (isWithin(distance(last, place), restingDistance)) return place
    last = place
  }
  return last
}

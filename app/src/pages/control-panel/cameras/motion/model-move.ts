import { waitFor, waitUntil } from '../../../../../../shared/async/exact-wait.ts'
import type { Result } from '../../../../../../shared/results.ts'
import { maxVtsMoveSeconds } from '../../../../../../shared/vts-moves.ts'
import { findLateResult } from '../../../../services/late-answer.ts'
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
import type { TrackedModel } from './tracked-model.ts'

export interface ModelMove {
  readonly from: ModelPlacement
  /** False if `from` is only the last known position. */
  readonly isSeen: boolean
  readonly to: ModelPlacement
  readonly seconds: number
  /** Turned on while the model moves. */
  readonly expressions: readonly string[]
  /** Whether an expression of the camera stays on after the move. By default, it does if no others were on before. */
  readonly staysOn?: ((file: string) => boolean) | undefined
}

export interface MoveEnd {
  /** VTube Studio's answer to the move. For a move that takes no time, it may still be pending. */
  readonly answer: Promise<Result>
}

interface MoveParts {
  readonly model: TrackedModel
  readonly expressions: CameraExpressions
}

/** Moves the model. Resolves when it has arrived, or soon after `stop` was aborted. */
export async function moveModel(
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

  // Both requests for the expressions run one after the other, and the move waits for neither
  const hasExpressions = move.expressions.length > 0
  const earlier = hasExpressions ? expressions.active() : null
  // Change nothing if the earlier expressions are unknown, or if the next camera has begun before VTube Studio answered:
  // they would not be restored
  const showing = earlier?.then(before => (before && !stop.aborted ? expressions.add(move.expressions) : undefined))
  const answer = isThere
    ? nothingToDo
    : seconds <= maxVtsMoveSeconds
      ? moveByVts(model, move, stop)
      : sendFrames(model, move, stop)
  await answer
  if (isThere) {
    await showing
    await waitFor(seconds * 1000, stop)
  }
  const before = (await earlier) ?? []
  // Keep what the user or a workflow has turned on or off during the move
  const added = move.expressions.filter(file => !before.includes(file))
  const { staysOn = () => before.length === 0 } = move
  const leaving = added.filter(file => !staysOn(file))
  const removing = !stop.aborted && leaving.length > 0 ? expressions.remove(leaving) : null
  if (isThere) await removing
  return { answer: seen(answer) }
}

const nothingToDo: Promise<Result> = Promise.resolve({ success: true })

interface Aim {
  readonly model: TrackedModel
  readonly to: ModelPlacement
  readonly stop: AbortSignal
}

export async function confirmed(result: Result, { model, to, stop }: Aim): Promise<Result> {
  if (result.success) return result
  const isThere = (placement: ModelPlacement) => isWithin(distance(placement, to), restingDistance)
  const placement = await findLateResult(
    result,
    () => model.look(),
    isThere,
    () => stop.aborted,
  )
  return placement ? { success: true } : result
}

/** Lets VTube Studio move the model. */
async function moveByVts(model: TrackedModel, { to, seconds }: ModelMove, stop: AbortSignal): Promise<Result> {
  const answer = await model.move(to, seconds)
  await waitFor(seconds * 1000, stop)
  const everyMs = Math.min(90, Math.max(45, Math.round(Math.max(0.1, seconds) * 100)))
  const limitMs = Math.max(240, seconds * 1000 + 280)
  if (!(await untilAtRest(model, { everyMs, limitMs }, stop))) model.remember(to)
  return answer
}

/**
 * Sends a position for each frame. It depends on the time that has passed, not on the number of frames, so a busy
 * computer skips frames without slowing the move.
 */
async function sendFrames(model: TrackedModel, { from, to, seconds }: ModelMove, stop: AbortSignal): Promise<Result> {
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
    const placement = between(from, to, Math.min(passedMs / durationMs, 1))
    if (passedMs >= durationMs || isWithin(distance(last, placement), threshold)) continue
    last = placement
    void model.follow(placement, rhythm.seconds)
  }
  return model.follow(to, 0)
}

export interface RestPoll {
  readonly limitMs: number
  readonly everyMs: number
}

/** Returns the model's position once it stands still, or at the timeout. Null when VTube Studio doesn't answer. */
export async function untilAtRest(
  model: TrackedModel,
  { limitMs, everyMs }: RestPoll,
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
    const placement = await model.look()
    if (!placement) continue
    if (isWithin(distance(last, placement), restingDistance)) return placement
    last = placement
  }
  return last
}

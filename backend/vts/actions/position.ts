import { Generation, type Run } from '../../../shared/async/generation.ts'
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { clamp } from '../../../shared/numbers.ts'
import type { UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { maxVtsMoveSeconds } from '../../../shared/vts-moves.ts'
import type { Action } from '../action.ts'
import { currentModel } from '../current-model.ts'
import type { Session } from '../session.ts'
import { delayNextMove } from './item-moves.ts'
import { flagOf, numberOf } from './payload.ts'

export interface ModelPosition {
  readonly positionX: number
  readonly positionY: number
  /** The angle in degrees. */
  readonly rotation: number
  readonly size: number
}

/** `skipped` and `superseded` are set when a newer move replaced this one before it was sent. */
export interface MovedModel {
  readonly skipped?: true
  readonly superseded?: true
}

interface PositionActions {
  readonly get_model_position: Action<ModelPosition>
  readonly move_model: Action<MovedModel>
}

/**
 * Creates the actions for the model's position. Pass a session that outlives a single action: a long move goes on after
 * its answer.
 */
export function positionActions(unlimitedSession: Session): PositionActions {
  const moves = new Generation()
  let pauseAfterMove = Promise.resolve()
  const newest = new LatestWins<UnknownRecord, Answer<MovedModel>>({
    run: async payload => {
      await pauseAfterMove
      const run = moves.begin()
      pauseAfterMove = delayNextMove(payload)
      await move(unlimitedSession, payload, run)
      return { success: true }
    },
    superseded: () => ({ success: true, skipped: true, superseded: true }),
  })
  return {
    get_model_position: async ({ session }) => ({ success: true, ...(await currentModel(session)).modelPosition }),
    move_model: ({ payload }) => newest.submit(payload),
  }
}

/** A target for the model. Members that are missing stay unchanged. */
interface PartialPosition {
  readonly positionX?: number
  readonly positionY?: number
  readonly rotation?: number
  readonly size?: number
}

/** Milliseconds for VTube Studio's answer. A later move would be outdated. */
const moveTimeoutMs = 700

async function move(session: Session, payload: UnknownRecord, run: Run): Promise<void> {
  const seconds = Math.max(numberOf(payload.time) ?? 0, 0)
  const isRelative = flagOf(payload.relative)
  const target = positionIn(payload)
  if (seconds <= maxVtsMoveSeconds) return send(session, target, seconds, isRelative)
  const { modelPosition } = await currentModel(session)
  void moveSlowly(session, modelPosition, isRelative ? addChange(modelPosition, target) : target, seconds, run)
}

async function send(
  session: Session,
  position: PartialPosition,
  timeInSeconds: number,
  isRelative: boolean,
  limit = moveTimeoutMs,
): Promise<void> {
  const data = { ...position, timeInSeconds, valuesAreRelativeToModel: isRelative }
  await session.request('MoveModelRequest', data, limit)
}

/**
 * Moves the model in one small step per frame, until the end or a newer move. After a delay it continues where the
 * model should be by then. Ends at the first error, since the model may be gone.
 */
async function moveSlowly(
  session: Session,
  from: PartialPosition,
  to: PartialPosition,
  seconds: number,
  run: Run,
): Promise<void> {
  const started = performance.now()
  for (let share = 0; share < 1 && run.current; ) {
    await delay(frameMs)
    share = Math.min((performance.now() - started) / 1000 / seconds, 1)
    if (!run.current) return
    const step = positionBetween(from, to, share)
    try {
      await send(session, step, 0, false, stepTimeoutMs)
    } catch {
      return
    }
  }
}
const frameMs = 16
const stepTimeoutMs = 10_000

/** Returns a step between two positions. Starts and ends slowly, and turns in the shorter direction. */
export function positionBetween(from: PartialPosition, to: PartialPosition, share: number): PartialPosition {
  const eased = share * share * (3 - 2 * share)
  const mix = (start = 0, end: number) => start + (end - start) * eased
  const turn = to.rotation === undefined ? 0 : shortestTurn(from.rotation ?? 0, to.rotation)
  return {
    ...(to.positionX === undefined ? {} : { positionX: mix(from.positionX, to.positionX) }),
    ...(to.positionY === undefined ? {} : { positionY: mix(from.positionY, to.positionY) }),
    ...(to.size === undefined ? {} : { size: mix(from.size, to.size) }),
    ...(to.rotation === undefined ? {} : { rotation: ((from.rotation ?? 0) + turn * eased) % 360 }),
  }
}

function shortestTurn(from: number, to: number): number {
  return ((((to - from + 180) % 360) + 360) % 360) - 180
}

function addChange(from: PartialPosition, change: PartialPosition): PartialPosition {
  const changed = members.filter(member => change[member] !== undefined)
  return positionIn(Object.fromEntries(changed.map(member => [member, (from[member] ?? 0) + (change[member] ?? 0)])))
}

const members = ['positionX', 'positionY', 'rotation', 'size'] as const
const limits = { positionX: 1000, positionY: 1000, size: 100 } as const

function positionIn(payload: UnknownRecord): PartialPosition {
  const given = members.flatMap(member => {
    const value = numberOf(payload[member])
    if (value === null) return []
    // An angle wraps around after a full turn; all other values are limited
    return [[member, member === 'rotation' ? value % 360 : clamp(value, -limits[member], limits[member])]]
  })
  return Object.fromEntries(given)
}

import { Generation, type Run } from '../../../shared/async/generation.ts'
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { clamp } from '../../../shared/numbers.ts'
import { longestOwnMove } from '../../../shared/own-moves.ts'
import type { UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Action } from '../action.ts'
import { currentModel } from '../current-model.ts'
import type { Session } from '../session.ts'
import { pause } from './item-moves.ts'
import { flagOf, numberOf } from './payload.ts'

export interface ModelPosition {
  readonly positionX: number
  readonly positionY: number
  /** In degrees. */
  readonly rotation: number
  readonly size: number
}

/** A move that a newer one has overtaken was never sent. */
export interface MovedModel {
  readonly skipped?: true
  readonly superseded?: true
}

interface PositionActions {
  readonly get_model_position: Action<ModelPosition>
  readonly move_model: Action<MovedModel>
}

/** `lasting` outlives the single action: a long move goes on after its answer. */
export function positionActions(lasting: Session): PositionActions {
  const moves = new Generation()
  let rest = Promise.resolve()
  const newest = new LatestWins<UnknownRecord, Answer<MovedModel>>({
    run: async payload => {
      await rest
      const run = moves.begin()
      rest = pause(payload)
      await move(lasting, payload, run)
      return { success: true }
    },
    superseded: () => ({ success: true, skipped: true, superseded: true }),
  })
  return {
    get_model_position: async ({ session }) => ({ success: true, ...(await currentModel(session)).modelPosition }),
    move_model: ({ payload }) => newest.submit(payload),
  }
}

/** Members that are not given stay as they are. */
interface Place {
  readonly positionX?: number
  readonly positionY?: number
  readonly rotation?: number
  readonly size?: number
}

/** A move that VTube Studio does not take at once is soon out of date. */
const moveLimit = 700

async function move(session: Session, payload: UnknownRecord, run: Run): Promise<void> {
  const seconds = Math.max(numberOf(payload.time) ?? 0, 0)
  const isRelative = flagOf(payload.relative)
  const target = placeOf(payload)
  if (seconds <= longestOwnMove) return send(session, target, seconds, isRelative)
  const { modelPosition } = await currentModel(session)
  void moveSlowly(session, modelPosition, isRelative ? sum(modelPosition, target) : target, seconds, run)
}

async function send(
  session: Session,
  place: Place,
  timeInSeconds: number,
  isRelative: boolean,
  limit = moveLimit,
): Promise<void> {
  const data = { ...place, timeInSeconds, valuesAreRelativeToModel: isRelative }
  await session.request('MoveModelRequest', data, limit)
}

/**
 * One small step for each frame, until the end or a newer move. After a silence it goes on where the model should be by
 * then. The first failure ends it: the model may have gone.
 */
async function moveSlowly(session: Session, from: Place, to: Place, seconds: number, run: Run): Promise<void> {
  const started = performance.now()
  for (let share = 0; share < 1 && run.current; ) {
    await delay(frame)
    share = Math.min((performance.now() - started) / 1000 / seconds, 1)
    if (!run.current) return
    const step = between(from, to, share)
    try {
      await send(session, step, 0, false, longestSilence)
    } catch {
      return
    }
  }
}
const frame = 16
const longestSilence = 10_000

/** Starts and ends gently, and turns the shorter way round. */
export function between(from: Place, to: Place, share: number): Place {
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

function sum(from: Place, change: Place): Place {
  const changed = members.filter(member => change[member] !== undefined)
  return placeOf(Object.fromEntries(changed.map(member => [member, (from[member] ?? 0) + (change[member] ?? 0)])))
}

const members = ['positionX', 'positionY', 'rotation', 'size'] as const
const limits = { positionX: 1000, positionY: 1000, size: 100 } as const

function placeOf(payload: UnknownRecord): Place {
  const given = members.flatMap(member => {
    const value = numberOf(payload[member])
    if (value === null) return []
    // Beyond a whole turn an angle begins anew; everything else has an end
    return [[member, member === 'rotation' ? value % 360 : clamp(value, -limits[member], limits[member])]]
  })
  return Object.fromEntries(given)
}

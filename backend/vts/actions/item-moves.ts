import { delay } from '../../../shared/async/time-limit.ts'
import { clamp } from '../../../shared/numbers.ts'
import { textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { failed } from '../../failures.ts'
import type { Action } from '../action.ts'
import { refusalText } from '../errors.ts'
import { listItems } from '../items-on-stage.ts'
import type { DataOf } from '../requests.ts'
import type { Session } from '../session.ts'
import { numberOf } from './payload.ts'

export interface MovedItem {
  /** Differs from the requested id when the item was loaded again meanwhile. */
  readonly instanceID: string
}

/** Moves an item while the user drags it. The caller sends only the newest of several moves for an item. */
export const moveItem: Action<MovedItem> = async ({ session, payload }) => {
  const [result] = await Promise.all([
    move(session, moveOf(payload)),
    payload.live === true ? delayNextMove(payload) : null,
  ])
  return result
}

/** Delays the next move. The caller waits for this, so it must stay far below the time limit of a move. */
export function delayNextMove({ minIntervalSeconds }: UnknownRecord): Promise<void> {
  return delay(clamp(numberOf(minIntervalSeconds) ?? 0, 0, 0.5) * 1000)
}

export const moveItemFull: Action<MovedItem> = ({ session, payload }) => move(session, moveOf(payload))

export const flipItem: Action<MovedItem> = ({ session, payload }) =>
  move(session, { ...moveOf({ instanceId: payload.item_instance_id }), flip: payload.item_flip === 'true' })

/** Changes the orders of several items, one after the other. The keys are instance ids. */
export async function changeOrders(session: Session, orders: ReadonlyMap<string, number>): Promise<void> {
  const itemsToMove = [...orders].map(([instanceId, order]) => requestOf(moveOf({ instanceId, order })))
  await session.request('ItemMoveRequest', { itemsToMove })
}

/** What changes about an item. Null members stay unchanged. */
interface Move {
  readonly instanceID: string
  readonly fileName: string
  readonly positionX: number | null
  readonly positionY: number | null
  readonly size: number | null
  readonly rotation: number | null
  readonly order: number | null
  readonly flip: boolean | null
  readonly seconds: number
}

function moveOf(payload: UnknownRecord): Move {
  const order = numberOf(payload.order ?? payload.item_order)
  return {
    instanceID: textOf(payload.instanceId ?? payload.item_instance_id),
    fileName: textOf(payload.fileName ?? payload.item_file_name),
    positionX: numberOf(payload.positionX ?? payload.item_pos_x),
    positionY: numberOf(payload.positionY ?? payload.item_pos_y),
    size: numberOf(payload.size ?? payload.item_size),
    rotation: numberOf(payload.rotation ?? payload.item_rotation),
    order: order === null ? null : itemOrder(order),
    flip: null,
    seconds: clamp(numberOf(payload.timeInSeconds ?? payload.item_move_time) ?? 0, 0, 30),
  }
}

/** Rounds and limits an item's order: from -30 to 30 without 0, which is the model. */
export function itemOrder(order: number): number {
  return clamp(Math.round(order), -30, 30) || 1
}

async function move(session: Session, wanted: Move): Promise<Answer<MovedItem>> {
  const refused = await send(session, wanted)
  if (refused === null) return { success: true, instanceID: wanted.instanceID }
  const other = await alternativeMove(session, wanted, refused)
  const errorID = other ? await send(session, other) : refused
  if (errorID !== null) return failed(refusalText(errorID), { errorID })
  return { success: true, instanceID: (other ?? wanted).instanceID }
}
const unknownInstance = 900
const orderTaken = 902

/** Returns null on success, else VTube Studio's error number, which it puts into a successful answer. */
async function send(session: Session, target: Move): Promise<number | null> {
  const answer = await session.request('ItemMoveRequest', { itemsToMove: [requestOf(target)] })
  const moved = answer.movedItems[0]
  return moved?.success ? null : (moved?.errorID ?? unknownInstance)
}

function requestOf(target: Move): DataOf<'ItemMoveRequest'>['itemsToMove'][number] {
  const position = (value: number | null) => (value === null ? unchanged : clamp(value, -999, 999))
  return {
    itemInstanceID: target.instanceID,
    timeInSeconds: target.seconds,
    fadeMode: 'linear',
    positionX: position(target.positionX),
    positionY: position(target.positionY),
    size: target.size === null ? unchanged : clamp(target.size, 0.01, 1),
    rotation: target.rotation === null ? unchanged : target.rotation % 360,
    order: target.order ?? unchanged,
    setFlip: target.flip !== null,
    flip: target.flip === true,
    userCanStop: true,
  }
}
/** Sent for members that stay unchanged: VTube Studio may read a missing member as 0. */
const unchanged = -1000

/**
 * Returns another request after a refusal: with the item's new id, or with the nearest free order. Null when there is
 * none.
 */
async function alternativeMove(session: Session, target: Move, errorID: number): Promise<Move | null> {
  if (errorID === unknownInstance && target.fileName !== '') {
    const { itemInstancesInScene } = await listItems(session, {
      includeItemInstancesInScene: true,
      onlyItemsWithFileName: target.fileName,
    })
    const instanceID = itemInstancesInScene[0]?.instanceID
    return instanceID && instanceID !== target.instanceID ? { ...target, instanceID } : null
  }
  if (errorID === orderTaken && target.order !== null) {
    const { availableSpots } = await listItems(session, { includeAvailableSpots: true })
    const order = nearestFree(availableSpots, target.order)
    return order === null ? null : { ...target, order }
  }
  return null
}

/** Returns the nearest free order on the same side of the model, so that the item stays in front of it or behind it. */
export function nearestFree(free: readonly number[], wanted: number): number | null {
  const side = free.filter(order => Math.sign(order) === Math.sign(wanted))
  return side.sort((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0] ?? null
}

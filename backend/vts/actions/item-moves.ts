import { delay } from '../../../shared/async/time-limit.ts'
import { clamp } from '../../../shared/numbers.ts'
import { textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Action } from '../action.ts'
import { failed, refusalText } from '../errors.ts'
import { listItems } from '../items-on-stage.ts'
import type { Session } from '../session.ts'
import { numberOf } from './payload.ts'

export interface MovedItem {
  /** Another than the one asked for when the item has come back under a new id. */
  readonly instanceID: string
}

/** While the user drags an item: short moves, each replacing the last. The caller keeps one open for each item. */
export const moveItem: Action<MovedItem> = async ({ session, payload }) => {
  const [result] = await Promise.all([move(session, moveOf(payload)), payload.live === true ? pause(payload) : null])
  return result
}

/** Holds back the next move. The caller waits for it, so it must stay well below what a move may take. */
export function pause({ minIntervalSeconds }: UnknownRecord): Promise<void> {
  return delay(clamp(numberOf(minIntervalSeconds) ?? 0, 0, 0.5) * 1000)
}

export const moveItemFull: Action<MovedItem> = ({ session, payload }) => move(session, moveOf(payload))

export const flipItem: Action<MovedItem> = ({ session, payload }) =>
  move(session, { ...moveOf({ instanceId: payload.item_instance_id }), flip: payload.item_flip === 'true' })

export async function changeOrder(session: Session, instanceId: string, order: number): Promise<void> {
  await send(session, moveOf({ instanceId, order }))
}

/** What is null stays as it is. */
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

/** Items stand from -30 to 30; the model itself is 0. */
export function itemOrder(order: number): number {
  return clamp(Math.round(order), -30, 30) || 1
}

async function move(session: Session, wanted: Move): Promise<Answer<MovedItem>> {
  const refused = await send(session, wanted)
  if (refused === null) return { success: true, instanceID: wanted.instanceID }
  const other = await otherWay(session, wanted, refused)
  const errorID = other ? await send(session, other) : refused
  if (errorID !== null) return failed(refusalText(errorID), { errorID })
  return { success: true, instanceID: (other ?? wanted).instanceID }
}
const unknownInstance = 900
const orderTaken = 902

/** Failures stand inside a successful answer. */
async function send(session: Session, target: Move): Promise<number | null> {
  const position = (value: number | null) => (value === null ? unchanged : clamp(value, -999, 999))
  const answer = await session.request('ItemMoveRequest', {
    itemsToMove: [
      {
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
      },
    ],
  })
  const moved = answer.movedItems[0]
  return moved?.success ? null : (moved?.errorID ?? unknownInstance)
}
/** A member that is left out may count as 0. */
const unchanged = -1000

/** The item has come back under another id, or somebody stands where it should go: what to ask for instead. */
async function otherWay(session: Session, target: Move, errorID: number): Promise<Move | null> {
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

/** On the same side of the model, or the item would jump in front of it or behind it. */
export function nearestFree(free: readonly number[], wanted: number): number | null {
  const side = free.filter(order => Math.sign(order) === Math.sign(wanted))
  return side.sort((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0] ?? null
}

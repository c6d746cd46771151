/*
 * Turns loosely shaped records about items and model moves into records with fixed member names.
 * Each value is looked up under its camel-case name first and under its underscored name second,
 * so both spellings work and the first one wins. Item values that are missing become an empty text
 * or a default flag, whereas a model move drops them through present(). The functions build new
 * records and leave the given ones unchanged.
 */
import { isRecord, type UnknownRecord } from '../../shared/records.ts'

/** The page's records in the form that the live bridge takes. */

/** The first value that is there, else an empty text: "leave as it is". */
export function given(...values: readonly unknown[]): unknown {
  // Only undefined and null are passed over, so 0 and false count as values: given(0, 5) is 0.
  // Choosing with || would give 5, and an item could not be put at position 0.
  return values.find(value => value !== undefined && value !== null) ?? ''
}

/** A text is true only as "true" or "1". */
export function asFlag(value: unknown, fallback: boolean): boolean {
  if (value === undefined || value === null) return fallback
  // Texts need their own test because Boolean('false') is true.
  return typeof value === 'string' ? value === 'true' || value === '1' : Boolean(value)
}

export function itemLoad(item: unknown): UnknownRecord {
  // Anything but a record is taken as the file name, so itemLoad('hat.png') yields item_file_name
  // 'hat.png' and defaults for the rest.
  const load = isRecord(item) ? item : { fileName: item }
  return {
    ...load,
    item_file_name: given(load.fileName, load.item_file_name),
    item_order: given(load.order, load.item_order),
    item_pos_x: given(load.positionX, load.item_pos_x),
    item_pos_y: given(load.positionY, load.item_pos_y),
    item_size: given(load.size, load.item_size),
    item_rotation: given(load.rotation, load.item_rotation),
    item_fade_time: given(load.fadeTime, load.item_fade_time),
    item_unique_instance: flagText(load.uniqueInstance ?? load.item_unique_instance, true),
    item_locked: flagText(load.locked ?? load.item_locked, false),
    item_unpin_from_model: flagText(load.unpinFromModel ?? load.item_unpin_from_model, true),
    item_flip: flagText(load.flipped ?? load.item_flip, false),
  }
}

/**
 * Accepts a bare instance ID as well as a record; a null ID becomes an empty text.
 */
export function itemUnload(instance: unknown): UnknownRecord {
  if (!isRecord(instance)) return { item_instance_id: given(instance), item_file_name: '' }
  return {
    item_instance_id: given(instance.instanceId, instance.instanceID, instance.item_instance_id),
    item_file_name: given(instance.fileName, instance.item_file_name),
  }
}

/**
 * Keeps the members of the given record, but the item_ members come after the spread and replace
 * those of the same name.
 */
export function itemState(state: UnknownRecord): UnknownRecord {
  return {
    ...state,
    item_instance_id: given(state.instanceId, state.item_instance_id),
    item_locked: flagOrLeave(state, 'locked', 'item_locked'),
    item_unpin_from_model: flagOrLeave(state, 'unpinFromModel', 'item_unpin_from_model'),
  }
}

/**
 * Has no spread, unlike itemState: members not named here, such as live or fast, are dropped.
 */
export function itemMove(move: UnknownRecord): UnknownRecord {
  return {
    item_instance_id: given(move.instanceId, move.item_instance_id),
    item_file_name: given(move.fileName, move.item_file_name),
    item_order: given(move.order, move.item_order),
    item_pos_x: given(move.positionX, move.item_pos_x),
    item_pos_y: given(move.positionY, move.item_pos_y),
    item_size: given(move.size, move.item_size),
    item_rotation: given(move.rotation, move.item_rotation),
    item_move_time: given(move.timeInSeconds, move.item_move_time),
  }
}

/** Members without a value are left out, and the model keeps its own. */
export function modelMove(move: UnknownRecord): UnknownRecord {
  return present({
    positionX: move.positionX ?? move.camera_pos_x,
    positionY: move.positionY ?? move.camera_pos_y,
    rotation: move.rotation ?? move.camera_rotation,
    size: move.size ?? move.camera_size,
    relative: move.relative ?? move.camera_relative,
    time: move.time ?? move.camera_time,
    minIntervalSeconds: move.minIntervalSeconds ?? move.min_interval_seconds,
  })
}

/** Leaves out members without a value. */
export function present(members: UnknownRecord): UnknownRecord {
  // Tests for undefined and null rather than for falsy values, so relative: false and rotation: 0
  // stay in.
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined && value !== null))
}

function flagText(value: unknown, fallback: boolean): string {
  return String(asFlag(value, fallback))
}

function flagOrLeave(state: UnknownRecord, name: string, earlierName: string): string {
  // The key decides here, not its value: with neither name present the flag stays untouched, but {
  // locked: null } counts as given and yields 'false'.
  if (!(name in state) && !(earlierName in state)) return ''
  return flagText(state[name] ?? state[earlierName], false)
}

import type { KeyTriggers } from '../../../../bridge/control-panel.ts'

/** State of the dialog for a hotkey's keys. */
export interface KeySlots {
  /** Key names as in VTube Studio. Null while the slot waits for a key. */
  readonly keys: readonly [string | null, string | null, string | null]
  /** The clicked slot, which gets the next key, and the key that it had before. */
  readonly recording: { readonly slot: number; readonly previousKey: string } | null
  /** Slot for the next key while the last key is still held down, as in a combination. Null if no key is held. */
  readonly next: number | null
  /** Modifiers that are pressed, until another key completes the combination. */
  readonly heldModifiers: readonly string[]
}

export function slotsOf({ Trigger1, Trigger2, Trigger3 }: KeyTriggers): KeySlots {
  return { keys: [Trigger1, Trigger2, Trigger3], recording: null, next: null, heldModifiers: [] }
}

export function triggersOf({ keys: [first, second, third] }: KeySlots): KeyTriggers {
  return { Trigger1: first ?? '', Trigger2: second ?? '', Trigger3: third ?? '' }
}

/** Waits for a key in this slot. A slot that waited before stays empty. */
export function record(slots: KeySlots, slot: number): KeySlots {
  if (slots.recording?.slot === slot) return slots
  const recording = { slot, previousKey: slots.keys[slot] ?? '' }
  return { keys: withKey(slots, slot, null), recording, next: null, heldModifiers: [] }
}

/** Records a key. Null, for a key that VTube Studio doesn't know, changes nothing. */
export function press(slots: KeySlots, key: string | null): KeySlots {
  const { recording, next, heldModifiers } = slots
  if (recording) {
    const keys = withKey(slots, recording.slot, key ?? recording.previousKey)
    return { keys, recording: null, next: key === null ? null : recording.slot + 1, heldModifiers }
  }
  if (key === null) return slots
  if (next === null) return startCombination(slots, key)
  if (next === slots.keys.length || slots.keys.slice(0, next).includes(key)) return slots
  return { ...slots, keys: withNextKey(slots, next, key), next: next + 1 }
}

/** Replaces the former keys as soon as a key other than a modifier is pressed. VTube Studio takes up to three keys. */
function startCombination(slots: KeySlots, key: string): KeySlots {
  const combination = [...slots.heldModifiers.filter(modifier => modifier !== key), key]
  if (modifiers.includes(key)) return { ...slots, heldModifiers: combination }
  if (combination.length > slots.keys.length) return slots
  const [first = '', second = '', third = ''] = combination
  return { keys: [first, second, third], recording: null, next: combination.length, heldModifiers: [] }
}

/** Adds a key to the combination, and clears the slots behind it, which have keys of the former combination. */
function withNextKey({ keys: [first, second] }: KeySlots, slot: number, key: string): KeySlots['keys'] {
  if (slot === 0) return [key, '', '']
  return slot === 1 ? [first, key, ''] : [first, second, key]
}

/** Ends the combination when a key is released. */
export function release(slots: KeySlots): KeySlots {
  return { ...slots, next: null, heldModifiers: [] }
}

/** True when all keys are modifiers: the hotkey would run whenever the user presses them for something else. */
export function isLoneModifier({ keys }: KeySlots): boolean {
  const pressed = keys.filter(Boolean)
  return pressed.length > 0 && pressed.every(key => modifiers.includes(key ?? ''))
}

const modifiers = ['LeftControl', 'LeftShift', 'RightShift', 'Alt']

export function clear(slots: KeySlots, slot: number): KeySlots {
  const recording = slots.recording?.slot === slot ? null : slots.recording
  return { keys: withKey(slots, slot, ''), recording, next: null, heldModifiers: [] }
}

function withKey({ keys: [first, second, third] }: KeySlots, slot: number, key: string | null): KeySlots['keys'] {
  return [slot === 0 ? key : first, slot === 1 ? key : second, slot === 2 ? key : third]
}

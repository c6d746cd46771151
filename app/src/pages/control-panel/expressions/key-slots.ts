import type { KeyTriggers } from '../../../../bridge/control-panel.ts'

/** What the dialog for an expression's keys holds at a moment. */
export interface KeySlots {
  /** Names as VTube Studio writes them. Null asks for a key, and counts as none until one is pressed. */
  readonly keys: readonly [string | null, string | null, string | null]
  /** The slot that takes the next key, and what it had before. */
  readonly recording: { readonly slot: number; readonly former: string } | null
}

export function slotsOf({ Trigger1, Trigger2, Trigger3 }: KeyTriggers): KeySlots {
  return { keys: [Trigger1, Trigger2, Trigger3], recording: null }
}

export function triggersOf({ keys: [first, second, third] }: KeySlots): KeyTriggers {
  return { Trigger1: first ?? '', Trigger2: second ?? '', Trigger3: third ?? '' }
}

/** The slot that was asking before goes on asking, but no longer listens. */
export function record(slots: KeySlots, slot: number): KeySlots {
  if (slots.recording?.slot === slot) return slots
  return { keys: withKey(slots, slot, null), recording: { slot, former: slots.keys[slot] ?? '' } }
}

/** Null is a key that VTube Studio does not know: the slot keeps the one that it had. */
export function press(slots: KeySlots, key: string | null): KeySlots {
  const { recording } = slots
  return recording ? { keys: withKey(slots, recording.slot, key ?? recording.former), recording: null } : slots
}

export function clear(slots: KeySlots, slot: number): KeySlots {
  return { keys: withKey(slots, slot, ''), recording: slots.recording?.slot === slot ? null : slots.recording }
}

function withKey({ keys: [first, second, third] }: KeySlots, slot: number, key: string | null): KeySlots['keys'] {
  return [slot === 0 ? key : first, slot === 1 ? key : second, slot === 2 ? key : third]
}

import type { KeyTriggers } from '../../../../bridge/control-panel.ts'

/** What the dialog for an expression's keys holds at a moment. */
export interface KeySlots {
  /** Names as VTube Studio writes them. Null asks for a key, and counts as none until one is pressed. */
  readonly keys: readonly [string | null, string | null, string | null]
  /** The slot that takes the next key, and what it had before. */
  readonly recording: { readonly slot: number; readonly former: string } | null
  /** The slot for another key while the last one is held: a combination is pressed as a whole. */
  readonly next: number | null
}

export function slotsOf({ Trigger1, Trigger2, Trigger3 }: KeyTriggers): KeySlots {
  return { keys: [Trigger1, Trigger2, Trigger3], recording: null, next: null }
}

export function triggersOf({ keys: [first, second, third] }: KeySlots): KeyTriggers {
  return { Trigger1: first ?? '', Trigger2: second ?? '', Trigger3: third ?? '' }
}

/** The slot that was asking before goes on asking, but no longer listens. */
export function record(slots: KeySlots, slot: number): KeySlots {
  if (slots.recording?.slot === slot) return slots
  return { keys: withKey(slots, slot, null), recording: { slot, former: slots.keys[slot] ?? '' }, next: null }
}

/** Null is a key that VTube Studio does not know: the slot keeps the one that it had. */
export function press(slots: KeySlots, key: string | null): KeySlots {
  const { recording, next } = slots
  if (recording) {
    const keys = withKey(slots, recording.slot, key ?? recording.former)
    return { keys, recording: null, next: key === null ? null : recording.slot + 1 }
  }
  if (next === null || key === null || slots.keys.slice(0, next).includes(key)) return slots
  // What stood behind belongs to the combination before
  const keys = slots.keys.map((former, slot) => (slot < next ? former : slot === next ? key : ''))
  return { keys: keys as unknown as KeySlots['keys'], recording: null, next: next + 1 }
}

/** A key was let go: the combination is complete. */
export function release(slots: KeySlots): KeySlots {
  return { ...slots, next: null }
}

/** It would act each time that the user holds the key for something else. */
export function isLoneModifier({ keys }: KeySlots): boolean {
  const pressed = keys.filter(Boolean)
  return pressed.length > 0 && pressed.every(key => modifiers.includes(key ?? ''))
}

const modifiers = ['LeftControl', 'LeftShift', 'RightShift', 'Alt']

export function clear(slots: KeySlots, slot: number): KeySlots {
  const recording = slots.recording?.slot === slot ? null : slots.recording
  return { keys: withKey(slots, slot, ''), recording, next: null }
}

function withKey({ keys: [first, second, third] }: KeySlots, slot: number, key: string | null): KeySlots['keys'] {
  return [slot === 0 ? key : first, slot === 1 ? key : second, slot === 2 ? key : third]
}

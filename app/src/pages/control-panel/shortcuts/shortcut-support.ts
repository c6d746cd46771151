import { isRecord, textOf } from '../../../../../shared/records.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'

/** What makes two combinations the same. */
export type Combination = Omit<ShortcutRecord, 'key' | 'label'>

const modifiers = [
  ['ctrlKey', 'Ctrl'],
  ['metaKey', 'Cmd'],
  ['altKey', 'Alt'],
  ['shiftKey', 'Shift'],
] as const

/** What was stored, or null when it is no combination. */
export function readShortcut(stored: unknown): ShortcutRecord | null {
  if (!isRecord(stored) || !textOf(stored.code).trim()) return null
  const { code, key, label, ctrlKey, metaKey, altKey, shiftKey } = stored
  return {
    code: textOf(code).trim(),
    key: textOf(key).trim(),
    ctrlKey: Boolean(ctrlKey),
    metaKey: Boolean(metaKey),
    altKey: Boolean(altKey),
    shiftKey: Boolean(shiftKey),
    label: textOf(label).trim(),
  }
}

/** Names the combination for people. */
export function label(shortcut: ShortcutRecord | null): string {
  if (!shortcut) return ''
  if (shortcut.label) return shortcut.label
  const key = shortcut.key || shortcut.code.replace(/^(Key|Digit)/, '')
  return [...modifiers.flatMap(([flag, name]) => (shortcut[flag] ? name : [])), key.toUpperCase()].join('+')
}

/** Null for a key without a code, as some input methods send it. */
export function buildFromEvent(event: KeyboardEvent): ShortcutRecord | null {
  const { code, key, ctrlKey, metaKey, altKey, shiftKey } = event
  return code.trim() ? { code: code.trim(), key: key.trim(), ctrlKey, metaKey, altKey, shiftKey } : null
}

export function isPureModifier({ code }: Pick<ShortcutRecord, 'code'>): boolean {
  return /^(shift|control|alt|meta)(left|right)$/i.test(code)
}

/** The character may differ with the keyboard's layout. */
export function matchesEvent(shortcut: Combination | null, pressed: Combination): boolean {
  return shortcut?.code === pressed.code && modifiers.every(([flag]) => shortcut[flag] === pressed[flag])
}

export function isEditableTarget(target: EventTarget | null): boolean {
  return Boolean((target as Element | null)?.closest?.(editable))
}

const editable = 'input, textarea, select, [contenteditable="true"], [contenteditable=""], [role="textbox"]'

/** A slider or switch keeps the focus after a click, but has no use for keys other than those that move it. */
export function isSpare({ target, code }: KeyboardEvent): boolean {
  const isOperated = /^(Arrow|Page|Home$|End$|Space$|Tab$)/.test(code)
  return !isOperated && (target as Element).matches('[type="range"], [type="checkbox"]')
}

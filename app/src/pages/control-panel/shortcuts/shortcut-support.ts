import { isRecord, textOf } from '../../../../../shared/records.ts'
import { vtsShortcutKeys } from '../../../utils/vts-keys.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'

/** Two combinations with equal members are the same. */
export type Combination = Omit<ShortcutRecord, 'key' | 'label'>

const modifiers = [
  ['ctrlKey', 'Ctrl'],
  ['metaKey', 'Cmd'],
  ['altKey', 'Alt'],
  ['shiftKey', 'Shift'],
] as const

/** Reads a stored combination. Null if the value is none. */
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

/** Returns the text for the user, such as "Ctrl+1". */
export function label(shortcut: ShortcutRecord | null): string {
  if (!shortcut) return ''
  if (shortcut.label) return shortcut.label
  const key = shortcut.key || shortcut.code.replace(/^(Key|Digit)/, '')
  return [...modifiers.flatMap(([flag, name]) => (shortcut[flag] ? name : [])), key.toUpperCase()].join('+')
}

/** Returns null for a key without a code, which some input methods send. */
export function buildFromEvent(event: KeyboardEvent): ShortcutRecord | null {
  const { code, key, ctrlKey, metaKey, altKey, shiftKey } = event
  return code.trim() ? { code: code.trim(), key: key.trim(), ctrlKey, metaKey, altKey, shiftKey } : null
}

export function isPureModifier({ code }: Pick<ShortcutRecord, 'code'>): boolean {
  return /^(shift|control|alt|meta)(left|right)$/i.test(code)
}

/** Compares the keys' codes, because their characters depend on the keyboard layout. */
export function matchesEvent(shortcut: Combination | null, pressed: Combination): boolean {
  return shortcut?.code === pressed.code && modifiers.every(([flag]) => shortcut[flag] === pressed[flag])
}

/** Returns the shortcut with the same keys as VTube Studio's names. Null if it needs several keys besides modifiers. */
export function combinationOf(vtsKeys: readonly string[]): Combination | null {
  const isModifier = (key: string) => /^(Left|Right)(Control|Shift|Windows)$|^Alt$/.test(key)
  const [key, ...others] = vtsKeys.filter(each => each && !isModifier(each))
  if (!key || others.length > 0) return null
  const has = (modifier: string) => vtsKeys.some(each => each.endsWith(modifier))
  return {
    code: vtsShortcutKeys.codeOf(key),
    ctrlKey: has('Control'),
    metaKey: has('Windows'),
    altKey: has('Alt'),
    shiftKey: has('Shift'),
  }
}

export function isEditableTarget(target: EventTarget | null): boolean {
  return Boolean((target as Element | null)?.closest?.(editable))
}

const editable = 'input, textarea, select, [contenteditable="true"], [contenteditable=""], [role="textbox"]'

/** Returns true for keys that a focused slider or switch doesn't use. It keeps the focus after a click. */
export function isSpare({ target, code }: KeyboardEvent): boolean {
  const isOperated = /^(Arrow|Page|Home$|End$|Space$|Tab$)/.test(code)
  return !isOperated && (target as Element).matches('[type="range"], [type="checkbox"]')
}

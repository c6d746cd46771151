import { trimmedText } from '../../../shared/records.ts'

/** VTube Studio's names for keys, by the browser's `code`. */
const specialKeys: ReadonlyMap<string, string> = new Map([
  ['Space', 'Space'],
  ['Tab', 'Tab'],
  ['CapsLock', 'CapsLock'],
  ['Escape', 'Escape'],
  ['PageUp', 'PageUp'],
  ['PageDown', 'PageDown'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['NumpadAdd', 'Add'],
  ['NumpadSubtract', 'Subtract'],
  ['NumpadMultiply', 'Multiply'],
  ['NumpadDivide', 'Divide'],
  ['ShiftLeft', 'LeftShift'],
  ['ShiftRight', 'RightShift'],
  ['ControlLeft', 'LeftControl'],
  ['AltLeft', 'Alt'],
  ['AltRight', 'Alt'],
])

export const vtsShortcutKeys = Object.freeze({
  /** Returns VTube Studio's name for the pressed key, whatever modifiers are held. Null when it has none. */
  normalizeEvent({ code }: { readonly code: string }): string | null {
    const letter = /^Key([A-Z])$/.exec(code)?.[1]
    if (letter) return letter
    const digit = /^Digit([0-9])$/.exec(code)?.[1]
    if (digit) return `N${digit}`
    if (/^(Numpad[0-9]|F[1-9]|F1[0-2])$/.test(code)) return code
    return specialKeys.get(code) ?? null
  },

  /** Returns the browser's `code` for a key name of VTube Studio. */
  codeOf(name: string): string {
    if (/^[A-Z]$/.test(name)) return `Key${name}`
    if (/^N[0-9]$/.test(name)) return `Digit${name.slice(1)}`
    return [...specialKeys].find(([, special]) => special === name)?.[0] ?? name
  },

  displayName(value: unknown): string {
    return trimmedText(value)
  },
})

/** Returns keys as they are labelled on a keyboard, such as "Ctrl + 1" for `LeftControl` and `N1`. */
export function keysInWords(keys: readonly string[]): string {
  return keys
    .map(key => capNames.get(key) ?? key.replace(/^N(?=\d$)/, '').replace(/^Numpad(?=\d$)/, 'Numpad '))
    .join(' + ')
}

const capNames: ReadonlyMap<string, string> = new Map([
  ['LeftControl', 'Ctrl'],
  ['LeftShift', 'Shift'],
  ['RightShift', 'Shift'],
  ['Escape', 'Esc'],
  ['Add', 'Numpad +'],
  ['Subtract', 'Numpad -'],
  ['Multiply', 'Numpad *'],
  ['Divide', 'Numpad /'],
])

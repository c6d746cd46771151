/** Names as VTube Studio writes them into a model's hotkeys. */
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
  /** The pressed key's name in VTube Studio, whatever modifiers are held; null when it has none. */
  normalizeEvent({ code }: { readonly code: string }): string | null {
    const letter = /^Key([A-Z])$/.exec(code)?.[1]
    if (letter) return letter
    const digit = /^Digit([0-9])$/.exec(code)?.[1]
    if (digit) return `N${digit}`
    if (/^(Numpad[0-9]|F[1-9]|F1[0-2])$/.test(code)) return code
    return specialKeys.get(code) ?? null
  },

  displayName(value: unknown): string {
    return String(value ?? '').trim()
  },
})

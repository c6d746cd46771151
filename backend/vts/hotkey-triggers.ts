import { isRecord, textOf } from '../../shared/records.ts'

/** Up to three keys that are pressed together. Unused ones are empty. */
export interface KeyTriggers {
  readonly Trigger1: string
  readonly Trigger2: string
  readonly Trigger3: string
}

/**
 * Checks keys from a caller, and moves them to the first slots, where VTube Studio begins to read. Null when VTube
 * Studio has no such key.
 */
export function checkedTriggers(value: unknown): KeyTriggers | null {
  if (!isRecord(value)) return null
  const keys = [value.Trigger1, value.Trigger2, value.Trigger3].map(key => textOf(key).trim()).filter(key => key !== '')
  if (!keys.every(key => keyName.test(key))) return null
  const [Trigger1 = '', Trigger2 = '', Trigger3 = ''] = keys
  return { Trigger1, Trigger2, Trigger3 }
}

const keyName = new RegExp(
  `^(${[
    '[A-Z]',
    '(N|Numpad)[0-9]',
    'F([1-9]|1[0-9]|2[0-4])',
    '(Left|Right)(Shift|Control|Windows|MouseButton)',
    'MiddleMouseButton',
    'Alt|Tab|CapsLock|Escape|Space|Left|Up|Right|Down|Print|Delete|PageUp|PageDown',
    'Multiply|Add|Subtract|Decimal|Divide|NumLock|ScrollLock',
  ].join('|')})$`,
)

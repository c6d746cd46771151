import { isRecord, textOf } from '../../shared/records.ts'

/** Up to three keys that must be held together; empty texts for none. */
export interface KeyTriggers {
  readonly Trigger1: string
  readonly Trigger2: string
  readonly Trigger3: string
}

/** Checks keys that a caller wants to bind; null when VTube Studio has no such key. It reads them from the first slot on. */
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

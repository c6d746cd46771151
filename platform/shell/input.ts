import type { ProtocolSession } from './protocol.ts'

export async function click(page: ProtocolSession, x: number, y: number, times = 1): Promise<void> {
  await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
  // A busy machine must not make a double click slow
  const timestamp = Date.now() / 1000
  for (let clickCount = 1; clickCount <= times; clickCount += 1) {
    const place = { x, y, button: 'left', clickCount, timestamp } as const
    await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...place })
    await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...place })
  }
}

/** Files from outside, dropped as by a hand. */
export async function dropFiles(page: ProtocolSession, x: number, y: number, files: readonly string[]): Promise<void> {
  const data = { items: [], files: [...files], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await page.send('Input.dispatchDragEvent', { type, x, y, data })
  }
}

export async function type(page: ProtocolSession, text: string): Promise<void> {
  for (const letter of text) await strike(page, keyFor(letter), 0)
}

/** `Enter`, `Control+Shift+K` */
export async function press(page: ProtocolSession, keys: string): Promise<void> {
  const names = keys.split(/(?<=[^+])\+/)
  const modifiers = names.slice(0, -1).map(name => modifierBits[name])
  const last = names.at(-1) ?? ''
  if (modifiers.includes(undefined)) throw new Error(`Unknown modifier in ${keys}`)
  await strike(
    page,
    keyFor(last),
    modifiers.reduce<number>((sum, bit) => sum + (bit ?? 0), 0),
  )
}

interface Key {
  readonly key: string
  readonly code: string
  readonly windowsVirtualKeyCode: number
  readonly text?: string
}

const modifierBits: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }

async function strike(page: ProtocolSession, { text, ...key }: Key, modifiers: number): Promise<void> {
  const writes = text !== undefined && (modifiers & ~8) === 0
  await page.send('Input.dispatchKeyEvent', {
    type: writes ? 'keyDown' : 'rawKeyDown',
    ...key,
    modifiers,
    text: writes ? text : undefined,
  })
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, modifiers })
}

function keyFor(name: string): Key {
  const known = namedKeys[name]
  if (known !== undefined)
    return { key: name, code: name, windowsVirtualKeyCode: known, text: name === 'Enter' ? '\r' : undefined }
  if (/^F\d+$/.test(name)) return { key: name, code: name, windowsVirtualKeyCode: 111 + Number(name.slice(1)) }
  if ([...name].length !== 1) throw new Error(`Unknown key: ${name}`)
  const capital = name.toUpperCase()
  if (/^[A-Z]$/.test(capital)) return letter(name, `Key${capital}`, capital)
  if (/^\d$/.test(name)) return letter(name, `Digit${name}`, name)
  return { key: name, code: name === ' ' ? 'Space' : '', windowsVirtualKeyCode: name === ' ' ? 32 : 0, text: name }
}

function letter(key: string, code: string, capital: string): Key {
  return { key, code, windowsVirtualKeyCode: capital.charCodeAt(0), text: key }
}

const namedKeys: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}

/*
 * Plays mouse, drag and keyboard input into a page through the `Input` commands of the DevTools
 * protocol. Each command is awaited before the next one is sent, so the page gets the events in
 * the order in which a real device would produce them. Typed characters and the last key of a
 * shortcut go through the same tap, a key down followed by a key up. No state is kept between
 * calls.
 */
import type { ProtocolSession } from './protocol.ts'

export async function click(page: ProtocolSession, x: number, y: number, times = 1, msBetween = 10): Promise<void> {
  await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
  // Set the times of the clicks, so that a busy computer doesn't make a double click slow
  const startedAt = Date.now() / 1000
  // A rising `clickCount` is what turns the second press into a double click. With two clicks 10
  // ms apart, the timestamps are `startedAt` plus 0.01 and 0.02 seconds, however long the sends
  // take.
  for (let clickCount = 1; clickCount <= times; clickCount += 1) {
    const mouseEvent = {
      x,
      y,
      button: 'left',
      clickCount,
      timestamp: startedAt + (clickCount * msBetween) / 1000,
    } as const
    await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...mouseEvent })
    await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...mouseEvent })
  }
}

/** Drops files from outside the browser onto the page. */
export async function dropFiles(page: ProtocolSession, x: number, y: number, files: readonly string[]): Promise<void> {
  const data = { items: [], files: [...files], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await page.send('Input.dispatchDragEvent', { type, x, y, data })
  }
}

/**
 * Goes by code points, so an emoji of two UTF-16 units is one key. Capitals are sent without
 * Shift, because the key's text decides what is written.
 */
export async function type(page: ProtocolSession, text: string): Promise<void> {
  for (const letter of text) await tapKey(page, keyFor(letter), 0)
}

/** Presses a key with its modifiers, such as `Enter` or `Control+Shift+K`. */
export async function press(page: ProtocolSession, keys: string): Promise<void> {
  // Splits only at a plus that follows another character, so `Control++` gives `Control` and `+`.
  const names = keys.split(/(?<=[^+])\+/)
  const last = keyFor(names.pop() ?? '')
  // Resolve all names before the first event, so that an unknown one throws while no key is held
  // down.
  const pressedModifiers = names.map(modifierFor)
  let modifiers = 0
  for (const { bit, key } of pressedModifiers) {
    modifiers |= bit
    await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, modifiers })
  }
  await tapKey(page, last, modifiers)
  // For `Control+Shift+K` the mask grows from 2 to 10, K is tapped with 10, and the releases carry
  // 8 and then 0, since a released key no longer counts itself.
  for (const { bit, key } of pressedModifiers) {
    modifiers &= ~bit
    await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, modifiers })
  }
}

interface Key {
  readonly key: string
  readonly code: string
  readonly windowsVirtualKeyCode: number
  readonly text?: string
}

function modifierFor(name: string): { readonly bit: number; readonly key: Key } {
  const [bit, windowsVirtualKeyCode] = modifierKeys[name] ?? []
  if (bit === undefined || windowsVirtualKeyCode === undefined) throw new Error(`Unknown modifier: ${name}`)
  return { bit, key: { key: name, code: `${name}Left`, windowsVirtualKeyCode } }
}

const modifierKeys: Readonly<Record<string, readonly [bit: number, windowsVirtualKeyCode: number]>> = {
  Alt: [1, 18],
  Control: [2, 17],
  Meta: [4, 91],
  Shift: [8, 16],
}

async function tapKey(page: ProtocolSession, { text, ...key }: Key, modifiers: number): Promise<void> {
  // Shift (8) is the only modifier that lets a key write. `Control+K` leaves bit 2 over, so it is
  // sent without text and acts as a shortcut.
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
  // F1 gives 112 and F12 gives 123.
  if (/^F\d+$/.test(name)) return { key: name, code: name, windowsVirtualKeyCode: 111 + Number(name.slice(1)) }
  if ([...name].length !== 1) throw new Error(`Unknown key: ${name}`)
  const capital = name.toUpperCase()
  if (/^[A-Z]$/.test(capital)) return letter(name, `Key${capital}`, capital)
  if (/^\d$/.test(name)) return letter(name, `Digit${name}`, name)
  // Other characters, such as `é`, get an empty code and key code 0, but still write their text.
  return { key: name, code: name === ' ' ? 'Space' : '', windowsVirtualKeyCode: name === ' ' ? 32 : 0, text: name }
}

/**
 * The character code of a capital or digit equals its Windows key code: `k` and `K` both give 75,
 * while the text keeps its case.
 */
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

/*
 * Gives a browser window the launcher's title and taskbar identity through Windows calls. One
 * function polls for a process's window and sets its title. The other derives four text properties
 * from the program's path and command line, opens the window's property store and writes them one
 * by one.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import { isSea } from 'node:sea'
import { delay } from '../../shared/async/time-limit.ts'
import { loadKoffi } from '../koffi.ts'
import { callMethod, expectSuccess, identifier, release } from '../windows-objects.ts'
import { type WindowHandle, windowsCalls } from './windows-calls.ts'

/**
 * A packaged program goes by its file name without the extension, so renaming the file changes the
 * window's title.
 */
const launcherName = isSea() ? path.parse(process.execPath).name : 'Launcher'

/** Names the browser's window until its page is loaded. By default, it would show the page's address. */
export async function nameFirstWindow(processId: number): Promise<void> {
  const { findWindow, setTitle } = windowsCalls()
  for (const deadline = Date.now() + 5000; Date.now() < deadline; await delay(25)) {
    const window = findWindow(processId)
    if (window) return setTitle(window, launcherName)
  }
}

/**
 * Makes Windows treat the browser's window as the launcher's: it gets a taskbar button of its own, which starts the
 * launcher when the user pins it.
 */
export function presentAsLauncher(window: WindowHandle): void {
  const program = process.execPath
  // Unpackaged, the executable is only the Node runtime, so the script's path must follow it, or a
  // pinned button would start Node alone. The identity hashes the same words and thus stays equal
  // between starts from the same paths.
  const words = isSea() ? [program] : [program, process.argv[1] ?? '']
  const properties: readonly [number, string][] = [
    [property.identity, `Launcher.${createHash('sha256').update(words.join()).digest('hex').slice(0, 16)}`],
    [property.command, words.map(word => `"${word}"`).join(' ')],
    [property.name, launcherName],
    [property.icon, `${program},0`],
  ]
  const koffi = loadKoffi()
  const storeOf = koffi
    .load('shell32.dll')
    .func('int32_t __stdcall SHGetPropertyStoreForWindow(intptr_t window, void *kind, _Out_ void **store)')
  const found = [null]
  expectSuccess(storeOf(window, identifier(propertyStore), found))
  const key = koffi.struct({ group: koffi.array('uint8_t', 16), id: 'uint32_t' })
  // The first two fields fill 2 + 3 × 2 = 8 bytes, which puts the text pointer at offset 8.
  const value = koffi.struct({ kind: 'uint16_t', reserved: koffi.array('uint16_t', 3), text: 'str16', rest: 'void *' })
  const types = [koffi.pointer(key), koffi.pointer(value)]
  const text = { kind: 31, reserved: [0, 0, 0], rest: null }
  for (const [id, content] of properties) {
    callMethod(found[0], 6, types, { group: identifier(appProperties), id }, { ...text, text: content })
  }
  release(found[0])
}

const propertyStore = '886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99'
const appProperties = '9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3'
const property = { command: 2, icon: 3, name: 4, identity: 5 }

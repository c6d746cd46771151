/*
 * Lists the titles of open windows and the screens of the desktop. For titles, Windows calls a
 * visitor once per window; for screens, the code counts an index up until Windows knows no further
 * device. Texts arrive in fixed buffers and are decoded from there.
 */
import { loadKoffi, onFirstUse } from './koffi.ts'

export interface Display {
  readonly id: string
  readonly name: string
}

/** Returns the titles of all visible windows, exactly as Windows gives them. */
export function windowTitles(): readonly string[] {
  const { enumWindows, isVisible, textOf, attributeOf } = calls()
  const titles = new Set<string>()
  // Room for 512 UTF-16 units including the closing zero, so longer titles are cut to 511. All
  // visits share this buffer, so each title is decoded before the next visit.
  const text = Buffer.alloc(1024)
  const cloaked = Buffer.alloc(4)
  // `EnumWindows` returns only after the last visit, so the set is complete afterwards. A visitor
  // that returned 0 would end the search early.
  enumWindows((window: number) => {
    // Suspended store apps count as visible, but show nothing.
    const isHidden = !isVisible(window) || (attributeOf(window, 14, cloaked, 4) === 0 && cloaked.readUInt32LE() !== 0)
    const length = isHidden ? 0 : textOf(window, text, text.length / 2)
    if (length > 0) titles.add(text.toString('utf16le', 0, length * 2))
    return 1
  }, 0)
  // Title of the desktop's own window, which counts as visible.
  titles.delete('Program Manager')
  return [...titles]
}

/** Lists the screens. Their ids have the form `\\.\DISPLAY1`. */
export function displays(): readonly Display[] {
  const screens: Display[] = []
  for (let index = 0; ; index += 1) {
    const screen = describeDevice(null, index)
    if (!screen) return screens
    // Given the id of a screen instead of null, the same function describes the monitor connected
    // to it.
    const monitor = screen.isAttached ? describeDevice(screen.id, 0) : null
    const name = screen.id.replace(/^\\\\\.\\/, '')
    if (screen.isAttached) screens.push({ id: screen.id, name: monitor ? `${name} (${monitor.description})` : name })
  }
}

function describeDevice(device: string | null, index: number) {
  const found = Buffer.alloc(840)
  // Windows requires the size of the record in its first field before the call.
  found.writeUInt32LE(found.length)
  if (!calls().enumDevices(device, index, found, 0)) return null
  const isAttached = (found.readUInt32LE(324) & 1) !== 0
  return { id: textAt(found, 4, 32), description: textAt(found, 68, 128), isAttached }
}

/**
 * `length` counts characters of two bytes: 32 from offset 4 end at byte 68, where the description
 * starts.
 */
function textAt(bytes: Buffer, offset: number, length: number): string {
  return bytes.toString('utf16le', offset, offset + length * 2).split('\0', 1)[0] ?? ''
}

const calls = onFirstUse(declare)

function declare() {
  const koffi = loadKoffi()
  const user = koffi.load('user32.dll')
  const titleVisitor = koffi.proto('int32_t __stdcall TitleVisitor(intptr_t window, intptr_t value)')
  return {
    enumWindows: user.func('EnumWindows', 'int32_t', [koffi.pointer(titleVisitor), 'intptr_t']),
    isVisible: user.func('int32_t __stdcall IsWindowVisible(intptr_t h)'),
    textOf: user.func('int __stdcall GetWindowTextW(intptr_t h, _Out_ void* text, int length)'),
    enumDevices: user.func(
      'int32_t __stdcall EnumDisplayDevicesW(str16 device, uint32_t index, _Inout_ void* found, uint32_t flags)',
    ),
    attributeOf: koffi
      .load('dwmapi.dll')
      .func(
        'int32_t __stdcall DwmGetWindowAttribute(intptr_t h, uint32_t attribute, _Out_ void* value, uint32_t size)',
      ),
  }
}

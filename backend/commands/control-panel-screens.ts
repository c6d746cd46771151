import { loadKoffi } from '../../platform/koffi.ts'
import { panelCommand } from './control-panel.ts'

export interface WindowList {
  readonly windows: readonly { readonly title: string }[]
}

export interface DisplayList {
  readonly displays: readonly Display[]
}

interface Display {
  readonly id: string
  readonly name: string
}

/** What the colour overlay can take its colour from. VTube Studio captures windows and named screens on Windows only. */
export const listWindows = panelCommand<WindowList>(async () => {
  const titles = process.platform === 'win32' ? windowTitles() : []
  return { success: true, windows: titles.map(title => ({ title })) }
})

export const listDisplays = panelCommand<DisplayList>(async () => ({
  success: true,
  displays: process.platform === 'win32' ? displays() : [],
}))

/** Exactly as Windows gives them: VTube Studio looks for the same text. */
function windowTitles(): readonly string[] {
  const koffi = loadKoffi()
  const user = koffi.load('user32.dll')
  const visitor = koffi.proto('int32_t __stdcall TitleVisitor(intptr_t window, intptr_t value)')
  const enumWindows = user.func('EnumWindows', 'int32_t', [koffi.pointer(visitor), 'intptr_t'])
  const isVisible = user.func('int32_t __stdcall IsWindowVisible(intptr_t h)')
  const textOf = user.func('int __stdcall GetWindowTextW(intptr_t h, _Out_ void* text, int length)')
  const attributeOf = koffi
    .load('dwmapi.dll')
    .func('int32_t __stdcall DwmGetWindowAttribute(intptr_t h, uint32_t attribute, _Out_ void* value, uint32_t size)')

  const titles = new Set<string>()
  const text = Buffer.alloc(1024)
  const cloaked = Buffer.alloc(4)
  enumWindows((window: number) => {
    // Sleeping store apps count as visible, but show nothing.
    const isHidden = !isVisible(window) || (attributeOf(window, 14, cloaked, 4) === 0 && cloaked.readUInt32LE() !== 0)
    const length = isHidden ? 0 : textOf(window, text, text.length / 2)
    if (length > 0) titles.add(text.toString('utf16le', 0, length * 2))
    return 1
  }, 0)
  titles.delete('Program Manager')
  return [...titles]
}

/** The ids have the form `\\.\DISPLAY1`, which is also what VTube Studio calls a screen. */
function displays(): readonly Display[] {
  const enumDevices = loadKoffi()
    .load('user32.dll')
    .func('int32_t __stdcall EnumDisplayDevicesW(str16 device, uint32_t index, _Inout_ void* found, uint32_t flags)')
  const describe = (device: string | null, index: number) => {
    const found = Buffer.alloc(840)
    found.writeUInt32LE(found.length)
    if (!enumDevices(device, index, found, 0)) return null
    const isAttached = (found.readUInt32LE(324) & 1) !== 0
    return { id: textAt(found, 4, 32), description: textAt(found, 68, 128), isAttached }
  }
  const screens: Display[] = []
  for (let index = 0; ; index += 1) {
    const screen = describe(null, index)
    if (!screen) return screens
    const monitor = screen.isAttached ? describe(screen.id, 0) : null
    const name = screen.id.replace(/^\\\\\.\\/, '')
    if (screen.isAttached) screens.push({ id: screen.id, name: monitor ? `${name} (${monitor.description})` : name })
  }
}

function textAt(bytes: Buffer, offset: number, length: number): string {
  return bytes.toString('utf16le', offset, offset + length * 2).split('\0', 1)[0] ?? ''
}

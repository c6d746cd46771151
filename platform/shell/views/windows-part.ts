import { loadKoffi } from '../../koffi.ts'
import type { WindowHandle } from '../windows-calls.ts'
import type { WindowPart } from './window-part.ts'

export function windowsPart(window: WindowHandle, owner: WindowHandle): WindowPart {
  const calls = declareCalls()
  // the taskbar asks for the owner only when a window appears
  calls.ShowWindow(window, show.not)
  calls.SetWindowLongPtrW(window, ownerIndex, owner)
  return {
    async setVisible(visible) {
      calls.ShowWindow(window, visible ? show.withoutFocus : show.not)
    },
    setShape(areas, width) {
      const awareness = calls.SetThreadDpiAwarenessContext(perMonitor)
      const sides = [0, 0, 0, 0]
      calls.GetWindowRect(window, sides)
      const scale = ((sides[2] ?? 0) - (sides[0] ?? 0)) / width
      const whole = calls.CreateRectRgn(0, 0, 0, 0)
      for (const { left, top, width, height } of areas) {
        const [x, y, right, bottom] = [left, top, left + width, top + height].map(side => Math.round(side * scale))
        const area = calls.CreateRectRgn(x, y, right, bottom)
        calls.CombineRgn(whole, whole, area, both)
        calls.DeleteObject(area)
      }
      // which belongs to Windows from here on
      calls.SetWindowRgn(window, whole, true)
      calls.SetThreadDpiAwarenessContext(awareness)
    },
  }
}

const show = { not: 0, withoutFocus: 8 }
const ownerIndex = -8
const both = 2
/** Without it, Windows gives this process the sizes of an ordinary screen, whatever the real one is like. */
const perMonitor = -4

function declareCalls() {
  const koffi = loadKoffi()
  const user32 = koffi.load('user32.dll')
  const gdi32 = koffi.load('gdi32.dll')
  return {
    ShowWindow: user32.func('bool __stdcall ShowWindow(intptr_t window, int command)'),
    SetWindowLongPtrW: user32.func('intptr_t __stdcall SetWindowLongPtrW(intptr_t window, int index, intptr_t value)'),
    GetWindowRect: user32.func('bool __stdcall GetWindowRect(intptr_t window, _Out_ int32_t *sides)'),
    SetWindowRgn: user32.func('int __stdcall SetWindowRgn(intptr_t window, intptr_t region, bool redraw)'),
    SetThreadDpiAwarenessContext: user32.func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t context)'),
    CreateRectRgn: gdi32.func('intptr_t __stdcall CreateRectRgn(int left, int top, int right, int bottom)'),
    CombineRgn: gdi32.func('int __stdcall CombineRgn(intptr_t result, intptr_t one, intptr_t other, int mode)'),
    DeleteObject: gdi32.func('bool __stdcall DeleteObject(intptr_t object)'),
  }
}

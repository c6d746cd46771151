import { loadKoffi } from '../../koffi.ts'
import type { Rectangle } from '../types.ts'
import type { WindowHandle } from '../windows-calls.ts'
import type { WindowPart } from './join-windows.ts'

export function joinOnWindows(window: WindowHandle, owner: WindowHandle): WindowPart {
  const calls = declareCalls()
  const setVisible = async (visible: boolean) => {
    calls.ShowWindow(window, visible ? showWithoutFocus : hide)
  }
  // The taskbar looks for the owner only when a window appears
  setVisible(false)
  calls.SetWindowLongPtrW(window, ownerWindow, owner)
  setVisible(true)
  return {
    setVisible,
    showOnly: (page, { covers, whole }) =>
      calls.inRealPixels(() => {
        const scale = calls.widthOf(window) / whole.width
        const region = calls.regionOf(page, whole, scale)
        for (const cover of covers) {
          const hole = calls.regionOf(cover, whole, scale)
          calls.CombineRgn(region, region, hole, withoutSecond)
          calls.DeleteObject(hole)
        }
        // from here on the region belongs to Windows
        return calls.SetWindowRgn(window, region, true) !== 0
      }),
  }
}

const hide = 0
const showWithoutFocus = 8
const ownerWindow = -8
const withoutSecond = 4
const perMonitor = -4

function declareCalls() {
  const koffi = loadKoffi()
  const user32 = koffi.load('user32.dll')
  const gdi32 = koffi.load('gdi32.dll')
  const GetWindowRect = user32.func('bool __stdcall GetWindowRect(intptr_t window, _Out_ int32_t *sides)')
  const SetThreadDpiAwarenessContext = user32.func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t context)')
  const CreateRectRgn = gdi32.func('intptr_t __stdcall CreateRectRgn(int left, int top, int right, int bottom)')
  return {
    ShowWindow: user32.func('bool __stdcall ShowWindow(intptr_t window, int command)'),
    SetWindowLongPtrW: user32.func('intptr_t __stdcall SetWindowLongPtrW(intptr_t window, int index, intptr_t value)'),
    SetWindowRgn: user32.func('int __stdcall SetWindowRgn(intptr_t window, intptr_t region, bool redraw)'),
    CombineRgn: gdi32.func('int __stdcall CombineRgn(intptr_t result, intptr_t first, intptr_t second, int mode)'),
    DeleteObject: gdi32.func('bool __stdcall DeleteObject(intptr_t object)'),

    widthOf(window: WindowHandle): number {
      const sides = [0, 0, 0, 0]
      GetWindowRect(window, sides)
      return (sides[2] ?? 0) - (sides[0] ?? 0)
    },

    /** A part of the window, counted from its upper left corner. */
    regionOf({ left, top, width, height }: Rectangle, whole: Rectangle, scale: number): WindowHandle {
      const [x, y] = [left - whole.left, top - whole.top]
      return CreateRectRgn(...([x, y, x + width, y + height].map(side => Math.round(side * scale)) as Sides))
    },

    /** Windows gives this process the sizes of an ordinary screen, whatever the real one has. */
    inRealPixels<Answer>(act: () => Answer): Answer {
      const before = SetThreadDpiAwarenessContext(perMonitor)
      try {
        return act()
      } finally {
        SetThreadDpiAwarenessContext(before)
      }
    },
  }
}
type Sides = [left: number, top: number, right: number, bottom: number]

/*
 * Makes one window behave as a part of another through functions of user32 and gdi32.
 * `windowsPart` hides the window and sets its owner at once, then returns the operations that show
 * it, cut its shape and pass its moves on to the owner. Whatever reads or sets positions runs
 * within `inRealPixels`, so that all the numbers share one scale.
 */
import { loadKoffi } from '../../koffi.ts'
import type { WindowHandle } from '../windows-calls.ts'
import type { WindowPart } from './window-part.ts'

export function windowsPart(window: WindowHandle, owner: WindowHandle): WindowPart {
  const calls = declareCalls()
  // Hide the window first: the taskbar looks for an owner only when a window appears
  calls.ShowWindow(window, show.not)
  // The window stays hidden after this, until `setVisible(true)`.
  calls.SetWindowLongPtrW(window, ownerIndex, owner)
  return {
    async setVisible(visible) {
      // Showing the site must not take the keyboard from the window in use.
      calls.ShowWindow(window, visible ? show.withoutFocus : show.not)
    },
    setShape: (areas, width) =>
      inRealPixels(() => {
        const { left, right } = sidesOf(window)
        // Real pixels for each unit of the caller: a window 1500 pixels wide with a `width` of
        // 1000 gives 1.5.
        const scale = (right - left) / width
        // Starts empty and collects the areas. Without areas it stays empty, and nothing of the
        // window can be seen.
        const whole = calls.CreateRectRgn(0, 0, 0, 0)
        for (const { left, top, width, height } of areas) {
          // Rounds the sides, not the sizes, so that neighbours still meet: at a scale of 1.5, a
          // side at 101 becomes 152 for both areas, without a gap.
          const [x, y, right, bottom] = [left, top, left + width, top + height].map(side => Math.round(side * scale))
          const area = calls.CreateRectRgn(x, y, right, bottom)
          calls.CombineRgn(whole, whole, area, both)
          // `CombineRgn` has copied the area into `whole`, so this one is still ours to delete, or
          // each call would leak regions.
          calls.DeleteObject(area)
        }
        // Don't delete the region: it belongs to Windows from now on
        calls.SetWindowRgn(window, whole, 1)
      }),
    applyMovesToOwner() {
      // Leaves a minimised owner alone. Otherwise a minimised site is just restored, while a
      // maximised or arranged one hands its placement to the owner.
      if (calls.IsIconic(owner)) return
      if (calls.IsIconic(window)) calls.ShowWindow(window, show.restored)
      else if (calls.IsZoomed(window)) move(show.maximised)
      else if (calls.IsWindowArranged?.(window)) inRealPixels(moveToSide)
    },
  }

  function move(command: number): void {
    // The site returns to its normal state, and the owner takes over the command instead.
    calls.ShowWindow(window, show.restored)
    calls.ShowWindow(owner, command)
  }

  function moveToSide(): void {
    // Read before `move`, because restoring the window changes its sides.
    const { left, top, right, bottom } = sidesOf(window)
    move(show.restored)
    const keepOrderAndFocus = 0x14
    calls.SetWindowPos(owner, 0, left, top, right - left, bottom - top, keepOrderAndFocus)
  }

  function sidesOf(shown: WindowHandle) {
    const sides = [0, 0, 0, 0]
    calls.GetWindowRect(shown, sides)
    const [left = 0, top = 0, right = 0, bottom = 0] = sides
    return { left, top, right, bottom }
  }

  /**
   * Runs `act` with the screen's real pixels. By default, Windows gives this process the sizes of an ordinary screen.
   */
  function inRealPixels(act: () => void): void {
    const perMonitor = -4
    // Applies to the whole thread, so `act` must be synchronous, and the previous setting is put
    // back afterwards.
    const awareness = calls.SetThreadDpiAwarenessContext(perMonitor)
    act()
    calls.SetThreadDpiAwarenessContext(awareness)
  }
}

const show = { not: 0, maximised: 3, withoutFocus: 8, restored: 9 }
const ownerIndex = -8
const both = 2

function declareCalls() {
  const koffi = loadKoffi()
  const user32 = koffi.load('user32.dll')
  const gdi32 = koffi.load('gdi32.dll')
  // koffi throws when the library lacks the function. Null then makes the `?.` call in
  // `applyMovesToOwner` skip that case.
  const declareIfThere = (form: string) => {
    try {
      return user32.func(form)
    } catch {
      return null
    }
  }
  return {
    ShowWindow: user32.func('int32_t __stdcall ShowWindow(intptr_t window, int command)'),
    SetWindowLongPtrW: user32.func('intptr_t __stdcall SetWindowLongPtrW(intptr_t window, int index, intptr_t value)'),
    GetWindowRect: user32.func('int32_t __stdcall GetWindowRect(intptr_t window, _Out_ int32_t *sides)'),
    SetWindowPos: user32.func(
      'int32_t __stdcall SetWindowPos(intptr_t window, intptr_t after, int x, int y, int width, int height, uint32_t flags)',
    ),
    SetWindowRgn: user32.func('int __stdcall SetWindowRgn(intptr_t window, intptr_t region, int32_t redraw)'),
    SetThreadDpiAwarenessContext: user32.func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t context)'),
    IsIconic: user32.func('int32_t __stdcall IsIconic(intptr_t window)'),
    IsZoomed: user32.func('int32_t __stdcall IsZoomed(intptr_t window)'),
    /** True for a window at a side or in a corner of the screen. Exists in Windows 10 since 2019. */
    IsWindowArranged: declareIfThere('int32_t __stdcall IsWindowArranged(intptr_t window)'),
    CreateRectRgn: gdi32.func('intptr_t __stdcall CreateRectRgn(int left, int top, int right, int bottom)'),
    CombineRgn: gdi32.func('int __stdcall CombineRgn(intptr_t result, intptr_t one, intptr_t other, int mode)'),
    DeleteObject: gdi32.func('int32_t __stdcall DeleteObject(intptr_t object)'),
  }
}

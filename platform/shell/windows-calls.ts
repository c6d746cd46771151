/*
 * Wraps a few functions of user32.dll, called through koffi, in methods that take a window's
 * handle. Nothing is loaded on import: the first call of `windowsCalls` declares the functions,
 * and later calls return the same object. Callers get a handle from `findWindow` and pass it to
 * the other methods that act on a window.
 */
import { loadKoffi } from '../koffi.ts'

export type WindowHandle = number | bigint

/** Functions of Windows that the shell needs beside its dialogs. Loaded at the first use, on Windows only. */
export interface WindowsCalls {
  findWindow(processId: number): WindowHandle | null
  setTopmost(window: WindowHandle, topmost: boolean): void
  setFlashing(window: WindowHandle, flashing: boolean): void
  setTitle(window: WindowHandle, title: string): void
  bringToFront(window: WindowHandle): void
  /**
   * Lets other programs bring their windows to the front. Windows gives that right only to the program that the user
   * has just started.
   */
  allowOthersToFront(): void
}

/**
 * Kept so that the library is loaded and the types with names are declared just once.
 */
let calls: WindowsCalls | undefined

export function windowsCalls(): WindowsCalls {
  calls ??= declareCalls()
  return calls
}

function declareCalls(): WindowsCalls {
  const koffi = loadKoffi()
  const user32 = koffi.load('user32.dll')

  koffi.proto('int32_t __stdcall EnumProc(intptr_t window, intptr_t detail)')
  const flashInfo = koffi.struct('FLASHWINFO', {
    cbSize: 'uint32_t',
    hwnd: 'intptr_t',
    dwFlags: 'uint32_t',
    uCount: 'uint32_t',
    dwTimeout: 'uint32_t',
  })
  const EnumWindows = user32.func('int32_t __stdcall EnumWindows(EnumProc *callback, intptr_t detail)')
  const GetWindowThreadProcessId = user32.func(
    'uint32_t __stdcall GetWindowThreadProcessId(intptr_t window, _Out_ uint32_t *pid)',
  )
  const IsWindowVisible = user32.func('int32_t __stdcall IsWindowVisible(intptr_t window)')
  const GetWindowTextLengthW = user32.func('int __stdcall GetWindowTextLengthW(intptr_t window)')
  const SetWindowPos = user32.func(
    'int32_t __stdcall SetWindowPos(intptr_t window, intptr_t after, int x, int y, int width, int height, uint32_t flags)',
  )
  const SetWindowTextW = user32.func('int32_t __stdcall SetWindowTextW(intptr_t window, str16 text)')
  const FlashWindowEx = user32.func('int32_t __stdcall FlashWindowEx(FLASHWINFO *info)')
  const SetForegroundWindow = user32.func('int32_t __stdcall SetForegroundWindow(intptr_t window)')
  const AllowSetForegroundWindow = user32.func('int32_t __stdcall AllowSetForegroundWindow(uint32_t pid)')

  const belongsTo = (window: WindowHandle, processId: number) => {
    // The function writes the process id into this list, which takes the place of a pointer to a
    // number.
    const owner = [0]
    GetWindowThreadProcessId(window, owner)
    return owner[0] === processId
  }

  return {
    findWindow(processId) {
      let found: WindowHandle | null = null
      // Windows calls this for one top-level window after another: 1 asks for the next, 0 stops.
      // Windows that are hidden, untitled or of another process are passed over. If none fits, the
      // result stays `null`.
      EnumWindows((window: WindowHandle) => {
        if (!IsWindowVisible(window) || !belongsTo(window, processId) || GetWindowTextLengthW(window) === 0) return 1
        found = window
        return 0
      }, 0)
      return found
    },
    setTopmost(window, topmost) {
      // With these flags, Windows ignores the position and size, so the zeros in the call do not
      // move or shrink the window.
      const keepPositionAndFocus = 0x13
      SetWindowPos(window, topmost ? -1 : -2, 0, 0, 0, 0, keepPositionAndFocus)
    },
    setFlashing(window, flashing) {
      // Flashes the window and its taskbar button until the window comes to the front. Flags of 0
      // stop it.
      const untilInFront = 15
      FlashWindowEx({
        cbSize: flashInfo.size,
        hwnd: window,
        dwFlags: flashing ? untilInFront : 0,
        uCount: 0,
        dwTimeout: 0,
      })
    },
    setTitle: (window, title) => SetWindowTextW(window, title),
    bringToFront: window => SetForegroundWindow(window),
    allowOthersToFront: () => AllowSetForegroundWindow(0xffffffff),
  }
}

import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { findLinuxWindow } from '../system-window.ts'
import type { Rectangle } from '../types.ts'
import { type WindowHandle, windowsCalls } from '../windows-calls.ts'

/** A window that looks like a part of another one: it lies above that, has no frame and no place in the taskbar. */
export interface WindowPart {
  /** Hidden it draws nothing, and its page knows. */
  setVisible(visible: boolean): Promise<void>
  /** Shows only these areas of the window. They count from its corner, in the units in which it has this width. */
  setShape(areas: readonly Rectangle[], width: number): void
  /** Where keys move the window in front, such as Windows and an arrow: does to the owner what they did to this one. */
  passOnMoves?(): void
}

/** Null where the window system cannot do it: the window then stays one of its own. */
export async function makeWindowPart(
  processId: number,
  ownerProcessId: number,
  log: (text: string) => void,
): Promise<WindowPart | null> {
  try {
    const [window, owner] = await Promise.all([processId, ownerProcessId].map(findNewWindow))
    if (!window || !owner) return null
    if (process.platform === 'win32') return (await import('./windows-part.ts')).windowsPart(window, owner)
    return (await import('./linux-part.ts')).linuxPart(window, owner)
  } catch (error) {
    log(`A web site gets a window of its own: ${errorText(error)}`)
    return null
  }
}

/** The window system takes a moment to know it. */
async function findNewWindow(processId: number): Promise<WindowHandle | null> {
  for (let tries = 0; tries < 20; tries++) {
    const window =
      process.platform === 'win32' ? windowsCalls().findWindow(processId) : await findLinuxWindow(processId)
    if (window) return window
    await delay(100)
  }
  return null
}

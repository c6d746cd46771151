import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { findLinuxWindow } from '../system-window.ts'
import type { Rectangle } from '../types.ts'
import { type WindowHandle, windowsCalls } from '../windows-calls.ts'

/**
 * A window that looks like a part of another one, its owner: it lies above the owner, and has neither a frame nor a
 * taskbar button.
 */
export interface WindowPart {
  /** A hidden window renders nothing, and its page is told that it is hidden. */
  setVisible(visible: boolean): Promise<void>
  /**
   * Shows only these areas of the window. They are relative to its corner, in units in which the window has this
   * `width`.
   */
  setShape(areas: readonly Rectangle[], width: number): void
  /**
   * Applies moves by system shortcuts, such as the Windows key and an arrow, to the owner. Windows applies them only to
   * the window in front.
   */
  applyMovesToOwner?(): void
}

/** Null when the window system doesn't support it: the window then stays a separate one. */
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

/** Retries for 2 s, since the window system doesn't know a new window at once. */
async function findNewWindow(processId: number): Promise<WindowHandle | null> {
  for (let tries = 0; tries < 20; tries++) {
    const window =
      process.platform === 'win32' ? windowsCalls().findWindow(processId) : await findLinuxWindow(processId)
    if (window) return window
    await delay(100)
  }
  return null
}

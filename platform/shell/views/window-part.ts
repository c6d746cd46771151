import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { findLinuxWindow, systemWindow } from '../system-window.ts'
import type { Rectangle } from '../types.ts'

/** A window that looks like a part of another one: it lies above that, has no frame and no place in the taskbar. */
export interface WindowPart {
  /** While it is hidden it draws nothing. */
  setVisible(visible: boolean): void
  /** Shows only these areas of the window. They count from its corner, in the units in which it has this width. */
  setShape(areas: readonly Rectangle[], width: number): void
}

/** Null where the window system cannot do it: the window then stays one of its own. */
export async function makeWindowPart(
  processId: number,
  ownerProcessId: number,
  log: (text: string) => void,
): Promise<WindowPart | null> {
  try {
    if (process.platform === 'win32') {
      const { windowsPart } = await import('./windows-part.ts')
      return windowsPart(systemWindow(processId).handle(), systemWindow(ownerProcessId).handle())
    }
    const [window, owner] = await Promise.all([processId, ownerProcessId].map(findNewWindow))
    const { linuxPart } = await import('./linux-part.ts')
    return window && owner ? linuxPart(Number(window), Number(owner)) : null
  } catch (error) {
    log(`A web site gets a window of its own: ${errorText(error)}`)
    return null
  }
}

/** The window manager takes a moment to know it. */
async function findNewWindow(processId: number): Promise<string | undefined> {
  for (let tries = 0; tries < 10; tries++) {
    const window = await findLinuxWindow(processId)
    if (window) return window
    await delay(100)
  }
  return undefined
}

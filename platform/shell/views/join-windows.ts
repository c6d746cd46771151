import type { Browser } from '../browser.ts'
import { findLinuxWindow, runDesktopTool, type SystemWindow, systemWindow } from '../system-window.ts'
import type { Rectangle } from '../types.ts'
import { setBounds } from '../window-frame.ts'

/** A window that looks like a part of another one. */
export interface WindowPart {
  /** While it is hidden it draws nothing. */
  setVisible(visible: boolean): Promise<void>
  /** Shows the page alone, without edge, title bar and what covers it. False where the system cannot do that. */
  showOnly(page: Rectangle, around: PageSurroundings): boolean
}

/** In the screen's units. */
export interface PageSurroundings {
  readonly whole: Rectangle
  readonly covers: readonly Rectangle[]
}

/** From now on the browser's window stays above the launcher's, without a place of its own in the taskbar. */
export async function joinWindows(browser: Browser, launcher: SystemWindow): Promise<WindowPart> {
  if (process.platform !== 'win32') return joinOnLinux(browser)
  const { joinOnWindows } = await import('./windows-part.ts')
  return joinOnWindows(systemWindow(browser.processId).handle(), launcher.handle())
}

/** Window managers take a title bar away when they are asked to; for a window with holes there is no tool. */
async function joinOnLinux(browser: Browser): Promise<WindowPart> {
  const window = await findLinuxWindow(browser.processId)
  if (window) {
    const hints = ['-f', '_MOTIF_WM_HINTS', '32c', '-set', '_MOTIF_WM_HINTS', '2, 0, 0, 0, 0']
    await runDesktopTool('xprop', ['-id', window, ...hints])
    await runDesktopTool('wmctrl', ['-i', '-r', window, '-b', 'add,skip_taskbar'])
  }
  return {
    setVisible: visible => setBounds(browser, { windowState: visible ? 'normal' : 'minimized' }),
    showOnly: () => false,
  }
}

import path from 'node:path'
import { AppWindow } from './app-window.ts'
import { startBrowser } from './browser.ts'
import { nativeDialogs } from './dialogs.ts'
import { openOutside } from './open-outside.ts'
import { preparePage } from './prepare-page.ts'
import { type SystemWindow, systemWindow } from './system-window.ts'
import type { Shell } from './types.ts'

export { runsHeadless } from './browser.ts'
export { showErrorBox } from './dialogs.ts'
export { acquireInstanceLock } from './instance-lock.ts'
export type * from './types.ts'

export interface ShellOptions {
  /** The browser keeps its profile in a folder inside. Hold the instance lock of this folder first. */
  readonly userData: string
  /** Hears of troubles that the shell got over. */
  readonly log?: (text: string) => void
}

/** Starts the browser at once, so that it gets ready while the program prepares itself. Never fails: `openWindow` does. */
export function openShell({ userData, log = text => console.warn('[Shell]', text) }: ShellOptions): Shell {
  const starting = startBrowser({ folder: path.join(userData, 'browser'), log, prepare: preparePage })
  starting.catch(() => {})
  let system: SystemWindow | undefined
  const windowClosed = new AbortController()
  return {
    async openWindow(options) {
      const browser = await starting
      system = systemWindow(browser.processId)
      const window = new AppWindow(browser, system, options, log)
      window.on('closed', () => {
        system = undefined
        windowClosed.abort()
      })
      return window
    },
    dialogs: nativeDialogs(() => system?.handle() ?? 0, windowClosed.signal, log),
    openExternal: openOutside,
    openPath: openOutside,
    async close() {
      const browser = await starting.catch(() => null)
      await browser?.end()
    },
  }
}

import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { namesIn } from '../file-lookup.ts'
import { removeWithRetry } from '../files.ts'
import { type Browser, startBrowser } from './browser.ts'
import { nativeDialogs } from './dialogs.ts'
import { openOutside } from './open-outside.ts'
import { type SystemWindow, systemWindow } from './system-window.ts'
import type { Shell, WebView } from './types.ts'

export { runsAsAdministrator, startAsUser } from './administrator.ts'
export { runsHeadless } from './browser.ts'
export { showErrorBox } from './dialogs.ts'
export { acquireInstanceLock } from './instance-lock.ts'
export { showInNotepad } from './notepad.ts'
export { openOutside } from './open-outside.ts'
export type * from './types.ts'

export interface ShellOptions {
  /** Folder that will contain the browser's profile. Acquire the instance lock of this folder first. */
  readonly userData: string
  /** Called with problems that the shell has solved itself. */
  readonly log?: (text: string) => void
}

/**
 * Starts the browser at once, so that it gets ready while the program loads. Never throws: `openWindow` rejects
 * instead.
 */
export function openShell({ userData, log = text => console.warn('[Shell]', text) }: ShellOptions): Shell {
  const starting = startBrowser({ folder: path.join(userData, 'browser'), launcher: null, log })
  starting.catch(() => {})
  let launcher: Browser | undefined
  let system: SystemWindow | undefined
  const views = new Set<Pick<WebView, 'close'>>()
  const windowClosed = new AbortController()
  const siteFolder = (store: string) => path.join(userData, 'sites', store)
  return {
    async openWindow(options) {
      const [browser, { AppWindow }] = await Promise.all([starting, import('./app-window.ts')])
      launcher = browser
      system = systemWindow(browser.processId)
      const window = new AppWindow(browser, system, options, log)
      window.on('closed', () => {
        launcher = undefined
        system = undefined
        windowClosed.abort()
        endViews()
      })
      await window.prepared.catch(async error => {
        // If the browser has just ended, the window reports that as it does at any later time, so it is no failure to
        // open
        if (!(await Promise.race([browser.pageClosed, delay(1000)]))) throw error
      })
      return window
    },
    async openView(options) {
      if (!launcher) throw new Error('The launcher has no window')
      const { openSite } = await import('./views/site-view.ts')
      const view = await openSite(options, { folder: siteFolder(options.store), launcher, log })
      views.add(view)
      view.on('closed', () => views.delete(view))
      if (!launcher) endViews()
      return view
    },
    async openSiteWindow(options) {
      if (!launcher) throw new Error('The launcher has no window')
      const { showInOwnWindow } = await import('./views/own-window.ts')
      const browser = await showInOwnWindow(options, { folder: siteFolder(options.store), launcher, log })
      views.add({ close: () => browser.end() })
    },
    deleteCookies: store => deleteCookies(siteFolder(store)),
    dialogs: nativeDialogs(() => system?.handle() ?? 0, windowClosed.signal, log),
    openExternal: openOutside,
    openPath: openOutside,
    async close() {
      const browser = await starting.catch(() => null)
      await Promise.all([browser?.end(), endViews()])
    },
  }

  function endViews(): Promise<unknown> {
    return Promise.all([...views].map(view => view.close()))
  }
}

/** Deletes the cookies of a closed website. Each installed browser may have stored some in a folder of its own. */
async function deleteCookies(site: string): Promise<void> {
  for (const browser of await namesIn(site)) {
    // On Windows, the cookies are in `Network`
    for (const folder of [path.join(site, browser, 'Default'), path.join(site, browser, 'Default', 'Network')]) {
      const names = (await namesIn(folder)).filter(name => /^Cookies(-|$)/.test(name))
      await Promise.all(names.map(name => removeWithRetry(path.join(folder, name))))
    }
  }
}

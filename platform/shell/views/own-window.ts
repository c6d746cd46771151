/*
 * Runs a site in a browser of its own for each store folder, and uses an open one again instead of
 * starting another. A new browser gets its rules first and the address afterwards, so that the
 * site's first page already loads under them.
 */
import { SingleFlightByKey } from '../../../shared/async/single-flight.ts'
import { type Browser, runsHeadless, startBrowser } from '../browser.ts'
import { systemWindow } from '../system-window.ts'
import type { ViewOptions } from '../types.ts'
import { setBounds, windowOf } from '../window-frame.ts'
import { keepInside } from './keep-inside.ts'
import { isWebAddress } from './navigation-rules.ts'
import type { SiteSurroundings } from './site-view.ts'

/** Open browsers, by the folder of their store. */
const open = new Map<string, Browser>()
/**
 * Calls for a folder whose browser is still starting share that start, which `open` can't know of
 * yet.
 */
const opening = new SingleFlightByKey<Browser>()

/** Shows a foreign website in a window beside the launcher. The site can reach neither the launcher nor the system. */
export async function showInOwnWindow(options: ViewOptions, surroundings: SiteSurroundings): Promise<Browser> {
  const { folder } = surroundings
  const browser = open.get(folder) ?? (await opening.run(folder, () => openWindow(options, surroundings)))
  navigate(browser, options.address)
  await systemWindow(browser.processId).bringToFront()
  return browser
}

async function openWindow(options: ViewOptions, surroundings: SiteSurroundings): Promise<Browser> {
  const { folder, launcher } = surroundings
  const browser = await startBrowser(surroundings)
  open.set(folder, browser)
  // Not awaited, as it runs whenever the page closes. The next call for this folder then starts a
  // new browser.
  browser.pageClosed.then(() => {
    open.delete(folder)
    browser.end()
  })
  await keepInside(browser, options, {
    shown: () => options.address,
    onPopup: address => navigate(browser, address),
  })
  const { bounds } = await windowOf(launcher)
  const [left = 0, top = 0] = [bounds.left, bounds.top]
  // A launcher at 200, 100 puts the window at 260, 140.
  if (!runsHeadless()) await setBounds(browser, { left: left + 60, top: top + 40, width: 1100, height: 800 })
  return browser
}

function navigate(browser: Browser, address: string): void {
  // Pop-ups end up here too. An address with another scheme, such as `mailto:`, is dropped without
  // a word.
  if (isWebAddress(address)) browser.page.sendAndForget('Page.navigate', { url: address })
}

import type { Browser } from '../browser.ts'
import type { ProtocolSession } from '../protocol.ts'
import type { ViewOptions } from '../types.ts'
import { isWebAddress, refusesNavigation } from './navigation-rules.ts'
import { siteScript } from './site-script.ts'
import { watchTrustedInput } from './trusted-input.ts'

interface Watch {
  /** Returns the address that the view shows. */
  shown(): string
  /** Called when a page requests a new window for an address that the rules allow. */
  onPopup(address: string): void
}

/** Applies the rules to the site's page and all its frames, and reports their pop-ups instead of opening them. */
export async function keepInside(browser: Browser, { rules, popups }: ViewOptions, watch: Watch): Promise<void> {
  const source = siteScript(rules, popups)
  const refuses = (address: string) => refusesNavigation(rules, watch.shown(), address)
  /** Allows one program for each click: a page could otherwise open dozens of mail and payment programs. */
  let mayOpenProgram = false
  await guard(browser.page)

  async function guard(frame: ProtocolSession): Promise<void> {
    frame.on('Page.windowOpen', ({ url }) => {
      if (!popups || !url || refuses(url)) return
      if (isWebAddress(url)) return watch.onPopup(url)
      if (mayOpenProgram) watch.onPopup(url)
      mayOpenProgram = false
    })
    frame.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (refuses(request.url)) frame.sendAndForget('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else frame.sendAndForget('Fetch.continueRequest', { requestId })
    })
    frame.on('Target.attachedToTarget', async ({ sessionId }) => {
      const inner = browser.sessionOf(sessionId)
      // the frame may already have been removed
      await guard(inner).catch(() => {})
      inner.sendAndForget('Runtime.runIfWaitingForDebugger')
    })
    watchTrustedInput(frame, () => {
      mayOpenProgram = true
    })
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      // The script misses frames that another site navigates. This command can refuse only their plain `http:`
      // addresses
      frame.send('Fetch.enable', { patterns: [{ urlPattern: 'http://*', resourceType: 'Document' }] }),
      // A foreign frame has a process of its own, which waits until the rules apply to it
      frame.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ])
  }
}

import type { Browser } from '../browser.ts'
import type { ProtocolSession } from '../protocol.ts'
import type { ViewOptions } from '../types.ts'
import { refusesNavigation } from './navigation-rules.ts'
import { siteScript } from './site-script.ts'
import { watchHands } from './watch-hands.ts'

interface Watch {
  /** The address that the view shows. */
  shown(): string
  /** A page asked for a new window with an address that the rules allow. */
  onPopup(address: string): void
}

/** Holds the site's page and all its frames to the rules, and their pop-ups in the view. */
export async function keepInside(browser: Browser, { rules, popups }: ViewOptions, watch: Watch): Promise<void> {
  const source = siteScript(rules, popups)
  const refuses = (address: string) => refusesNavigation(rules, watch.shown(), address)
  /** One for each click: a page could otherwise open mail and payment programs by the dozen. */
  let mayCallProgram = false
  await guard(browser.page)

  async function guard(frame: ProtocolSession): Promise<void> {
    frame.on('Page.windowOpen', ({ url }) => {
      if (!popups || !url || refuses(url)) return
      if (/^https?:/i.test(url)) return watch.onPopup(url)
      if (mayCallProgram) watch.onPopup(url)
      mayCallProgram = false
    })
    frame.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (refuses(request.url)) frame.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else frame.tell('Fetch.continueRequest', { requestId })
    })
    frame.on('Target.attachedToTarget', async ({ sessionId }) => {
      const inner = browser.sessionOf(sessionId)
      // the frame may be gone again
      await guard(inner).catch(() => {})
      inner.tell('Runtime.runIfWaitingForDebugger')
    })
    watchHands(frame, () => {
      mayCallProgram = true
    })
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      // the script sees no frame that another site leads elsewhere; only plain addresses can be refused from here
      frame.send('Fetch.enable', { patterns: [{ urlPattern: 'http://*', resourceType: 'Document' }] }),
      // a foreign frame has a process of its own, and waits there until it is guarded
      frame.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ])
  }
}

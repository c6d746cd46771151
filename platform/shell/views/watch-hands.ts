import type { ProtocolSession } from '../protocol.ts'

/** Calls for the presses of mouse buttons and keys that the user makes in the frame's pages. */
export function watchHands(frame: ProtocolSession, onHand: () => void): void {
  frame.on('Page.frameNavigated', ({ frame: { id } }) => {
    // ends with the page
    void watchPage(frame, id, onHand).catch(() => {})
  })
}

/** The site has no way into this world: it can neither imitate a hand nor find out that somebody watches for one. */
async function watchPage(frame: ProtocolSession, frameId: string, onHand: () => void): Promise<void> {
  const { executionContextId: contextId } = await frame.send('Page.createIsolatedWorld', {
    frameId,
    worldName: 'hands',
  })
  for (;;) {
    const { exceptionDetails } = await frame.send('Runtime.evaluate', {
      expression: `(${nextHand})()`,
      contextId,
      awaitPromise: true,
    })
    if (exceptionDetails) return
    onHand()
  }
}

/** Runs as text in the site's pages, whose scripts may send such events of their own. */
function nextHand(): Promise<void> {
  const watch = new AbortController()
  return new Promise(resolve => {
    const see = ({ isTrusted }: Event) => {
      if (!isTrusted) return
      watch.abort()
      resolve()
    }
    for (const type of ['pointerdown', 'keydown']) addEventListener(type, see, { capture: true, signal: watch.signal })
  })
}

import type { ProtocolSession } from '../protocol.ts'

/** Calls `onInput` whenever the user presses a mouse button or a key in the frame's pages. */
export function watchTrustedInput(frame: ProtocolSession, onInput: () => void): void {
  frame.on('Page.frameNavigated', ({ frame: { id } }) => {
    // rejects when the frame's page is gone
    void watchPage(frame, id, onInput).catch(() => {})
  })
}

/** Listens in an isolated world, which the site can't reach: it can neither fake input nor notice the listener. */
async function watchPage(frame: ProtocolSession, frameId: string, onInput: () => void): Promise<void> {
  const { executionContextId: contextId } = await frame.send('Page.createIsolatedWorld', {
    frameId,
    worldName: 'trusted-input',
  })
  for (;;) {
    const { exceptionDetails } = await frame.send('Runtime.evaluate', {
      expression: `(${nextTrustedInput})()`,
      contextId,
      awaitPromise: true,
    })
    if (exceptionDetails) return
    onInput()
  }
}

/** Runs as text in the site's pages. Events that the site's own scripts send are not trusted, and don't count. */
function nextTrustedInput(): Promise<void> {
  const watch = new AbortController()
  return new Promise(resolve => {
    const handleEvent = ({ isTrusted }: Event) => {
      if (!isTrusted) return
      watch.abort()
      resolve()
    }
    for (const type of ['pointerdown', 'keydown'])
      addEventListener(type, handleEvent, { capture: true, signal: watch.signal })
  })
}

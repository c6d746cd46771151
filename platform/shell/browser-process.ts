import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import type { Browser } from './browser.ts'
import { browserTroubles } from './find-browser.ts'
import { ProtocolPipe } from './protocol.ts'
import { nameFirstWindow } from './windows-taskbar.ts'

/** Code 0: it has left its work to another process, which knows nothing of us. */
export class BrowserEnded extends Error {
  readonly exitCode: number | null
  readonly reason: string

  constructor(exitCode: number | null, reason: string) {
    super(browserTroubles.endsAtOnce)
    this.exitCode = exitCode
    this.reason = reason
  }
}

export interface BrowserStart {
  readonly flags: readonly string[]
  readonly env: NodeJS.ProcessEnv
  /** Milliseconds until its first page must be there. */
  readonly patience: number
}

export async function startBrowserProcess(program: string, { flags, env, patience }: BrowserStart): Promise<Browser> {
  const child = spawn(program, flags, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const ended = endOf(child)
  if (process.platform === 'win32') nameFirstWindow(child.pid ?? 0).catch(() => {})
  const pipe = new ProtocolPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  // Out of reach the browser would run on alone.
  pipe.closed.then(() => endWithin(1500))

  const attached = Promise.race([attachFirstPage(pipe), ended.then(error => Promise.reject(error))])
  const { sessionId, targetId } = await withTimeLimit(attached, {
    milliseconds: patience,
    error: () => new Error(browserTroubles.disobedient),
    end: () => child.kill('SIGKILL'),
  })
  const page = pipe.session(sessionId)
  const session = pipe.session()
  const detached = new Promise<'closed'>(resolve => {
    session.on('Target.detachedFromTarget', target => target.sessionId === sessionId && resolve('closed'))
  })
  return {
    program,
    processId: child.pid ?? 0,
    session,
    page,
    pageId: targetId,
    // A browser that ends in peace, as with a session of Windows, may not come to tell of its page any more.
    pageClosed: Promise.race([detached, ended.then(({ exitCode }) => (exitCode === 0 ? 'closed' : 'lost'))]),
    sessionOf: id => pipe.session(id),
    async end() {
      session.tell('Browser.close')
      await endWithin(3000)
    },
  }

  async function endWithin(milliseconds: number): Promise<void> {
    const timer = setTimeout(() => child.kill('SIGKILL'), milliseconds)
    await ended
    clearTimeout(timer)
  }
}

function endOf(child: ChildProcess): Promise<BrowserEnded> {
  return new Promise(resolve => {
    child.once('exit', (code, signal) => resolve(new BrowserEnded(code, signal ?? `code ${code}`)))
    child.once('error', error => resolve(new BrowserEnded(null, error.message)))
  })
}

/** The first page is the one window. Others are pop-ups that found a way past the guard inside the page. */
function attachFirstPage(pipe: ProtocolPipe): Promise<{ sessionId: string; targetId: string }> {
  const browser = pipe.session()
  let isFirst = true
  const attached = new Promise<{ sessionId: string; targetId: string }>(resolve => {
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type, targetId, url } }) => {
      // a paused pop-up would freeze the page that opened it
      pipe.session(sessionId).tell('Runtime.runIfWaitingForDebugger')
      if (type !== 'page' || url.startsWith('devtools:')) return
      if (isFirst) resolve({ sessionId, targetId })
      else browser.tell('Target.closeTarget', { targetId })
      isFirst = false
    })
  })
  browser.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  return attached
}

import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import type { Browser } from './browser.ts'
import { browserProblems } from './find-browser.ts'
import { ProtocolPipe } from './protocol.ts'
import { nameFirstWindow } from './windows-taskbar.ts'

/**
 * Thrown when the browser ends before its first page appears. Exit code 0: it has left the start to another process,
 * which we can't control.
 */
export class BrowserEnded extends Error {
  readonly exitCode: number | null
  readonly reason: string

  constructor(exitCode: number | null, reason: string) {
    super(browserProblems.endsAtOnce)
    this.exitCode = exitCode
    this.reason = reason
  }
}

export interface BrowserStart {
  readonly flags: readonly string[]
  readonly env: NodeJS.ProcessEnv
  /** Milliseconds within which the browser's first page must appear. */
  readonly timeoutMs: number
}

export async function startBrowserProcess(program: string, { flags, env, timeoutMs }: BrowserStart): Promise<Browser> {
  const child = spawn(program, flags, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const ended = endOf(child)
  if (process.platform === 'win32') nameFirstWindow(child.pid ?? 0).catch(() => {})
  const pipe = new ProtocolPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  // Without the pipe we can't control the browser any more, so end it.
  pipe.closed.then(() => endWithin(1500))

  const attached = Promise.race([attachFirstPage(pipe), ended.then(error => Promise.reject(error))])
  const { sessionId, targetId } = await withTimeLimit(attached, {
    milliseconds: timeoutMs,
    error: () => new Error(browserProblems.disobedient),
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
    // A browser that exits normally, as when the Windows session ends, may not report that its page was closed.
    pageClosed: Promise.race([detached, ended.then(({ exitCode }) => (exitCode === 0 ? 'closed' : 'lost'))]),
    sessionOf: id => pipe.session(id),
    async end() {
      session.sendAndForget('Browser.close')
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

/**
 * Attaches to the browser's first page, which is its one window. Later pages are pop-ups that escaped the script inside
 * the page, and are closed.
 */
function attachFirstPage(pipe: ProtocolPipe): Promise<{ sessionId: string; targetId: string }> {
  const browser = pipe.session()
  let isFirst = true
  const attached = new Promise<{ sessionId: string; targetId: string }>(resolve => {
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type, targetId, url } }) => {
      // a paused pop-up would freeze the page that opened it
      pipe.session(sessionId).sendAndForget('Runtime.runIfWaitingForDebugger')
      if (type !== 'page' || url.startsWith('devtools:')) return
      if (isFirst) resolve({ sessionId, targetId })
      else browser.sendAndForget('Target.closeTarget', { targetId })
      isFirst = false
    })
  })
  browser.sendAndForget('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  return attached
}

import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { delay, withTimeLimit } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { type BrowserPurpose, browserFlags, writeFirstPreferences } from './browser-settings.ts'
import { findBrowser } from './find-browser.ts'
import { ProtocolPipe, type ProtocolSession } from './protocol.ts'

export interface BrowserOptions {
  /** The browser's own folder; no other browser may use it. */
  readonly folder: string
  readonly purpose: BrowserPurpose
  readonly log: (text: string) => void
}

/** A running browser with its first page, which is still empty. */
export interface Browser {
  readonly processId: number
  readonly session: ProtocolSession
  readonly page: ProtocolSession
  readonly pageId: string
  /** `lost`: the browser has crashed, or another program has ended it. */
  readonly pageClosed: Promise<'closed' | 'lost'>
  /** For a part of the page that the browser runs apart, such as a foreign frame. */
  sessionOf(id: string): ProtocolSession
  end(): Promise<void>
}

/** True when there is no screen to show a window on, or when `LAUNCHER_HEADLESS=1` asks for none. */
export function runsHeadless(environment: NodeJS.ProcessEnv = process.env): boolean {
  if (environment.LAUNCHER_HEADLESS === '1') return true
  return process.platform === 'linux' && !environment.DISPLAY && !environment.WAYLAND_DISPLAY
}

export async function startBrowser({ folder, purpose, log }: BrowserOptions): Promise<Browser> {
  const program = findBrowser()
  writeFirstPreferences(folder)
  const environment = { ...process.env, BREAKPAD_DUMP_LOCATION: path.join(folder, 'Crash Reports') }
  const launch = (...more: string[]) =>
    start(program, [...browserFlags(folder, purpose), ...windowFlags(), ...more], environment)

  if (process.getuid?.() === 0) return whenFolderIsFree(() => launch(...withoutSandbox))
  try {
    return await whenFolderIsFree(launch)
  } catch (error) {
    // Foreign pages run here too, so the sandbox goes only where the browser cannot start with it.
    log(`${errorText(error)}; trying again without its sandbox`)
    return launch(...withoutSandbox, '--disable-gpu-sandbox')
  }
}

/** The second flag hides the bar that warns of the first. */
const withoutSandbox = ['--no-sandbox', '--test-type']

/** Windows leaves a window where it is asked to be, so that one can wait there until it has something to show. */
export const opensOutOfSight = process.platform === 'win32'

/** What each browser shows at first: as dark as the launcher's window, since white would flash before its page. */
export const emptyPage = 'data:text/html,%3Cbody%20bgcolor=%230F172A%3E'

function windowFlags(): string[] {
  const page = `--app=${emptyPage}`
  if (runsHeadless()) return ['--headless=new', page]
  return opensOutOfSight ? ['--window-position=-10000,0', page] : [page]
}

/** A browser that is still ending takes the start over and ends all the same; the newcomer then leaves with code 0. */
async function whenFolderIsFree(launch: () => Promise<Browser>): Promise<Browser> {
  for (let tries = 1; ; tries++) {
    try {
      return await launch()
    } catch (error) {
      if (!(error instanceof BrowserEnded && error.exitCode === 0 && tries < 10)) throw error
      await delay(200)
    }
  }
}

class BrowserEnded extends Error {
  readonly exitCode: number | null

  constructor(exitCode: number | null, reason: string) {
    super(`The browser ended at once (${reason})`)
    this.exitCode = exitCode
  }
}

async function start(program: string, flags: readonly string[], env: NodeJS.ProcessEnv): Promise<Browser> {
  const child = spawn(program, flags, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const ended = endOf(child)
  const pipe = new ProtocolPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  // Out of reach the browser would run on alone.
  pipe.closed.then(() => endWithin(1500))

  const attached = Promise.race([attachFirstPage(pipe), ended.then(error => Promise.reject(error))])
  const { sessionId, targetId } = await withTimeLimit(attached, {
    milliseconds: 30_000,
    error: () => new Error('The browser shows no window'),
    end: () => child.kill('SIGKILL'),
  })
  const page = pipe.session(sessionId)
  const session = pipe.session()
  const detached = new Promise<'closed'>(resolve => {
    session.on('Target.detachedFromTarget', target => target.sessionId === sessionId && resolve('closed'))
  })
  return {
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

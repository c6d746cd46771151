import { lstatSync } from 'node:fs'
import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { environmentWithout } from '../environment.ts'
import { BrowserEnded, startBrowserProcess } from './browser-process.ts'
import { browserFlags, pageOrigin, writeFirstPreferences } from './browser-settings.ts'
import { findBrowsers } from './find-browser.ts'
import type { ProtocolSession } from './protocol.ts'

export interface BrowserOptions {
  /** Folder for the browser's profile. No other browser may use it. */
  readonly folder: string
  /**
   * Browser of the launcher's page, when this one is to show a website on that page. Null for the launcher's own page.
   */
  readonly launcher: Browser | null
  readonly log: (text: string) => void
}

/** A running browser with its first page, which is still empty. */
export interface Browser {
  readonly program: string
  readonly processId: number
  readonly session: ProtocolSession
  readonly page: ProtocolSession
  readonly pageId: string
  /** `lost`: the browser has crashed, or another program has ended it. */
  readonly pageClosed: Promise<'closed' | 'lost'>
  /** Returns the session of a part that has a process of its own, such as a foreign frame. */
  sessionOf(id: string): ProtocolSession
  end(): Promise<void>
}

/** True when there is no screen to show a window on, or when `LAUNCHER_HEADLESS=1` asks for none. */
export function runsHeadless(environment: NodeJS.ProcessEnv = process.env): boolean {
  if (environment.LAUNCHER_HEADLESS === '1') return true
  return process.platform === 'linux' && !environment.DISPLAY && !environment.WAYLAND_DISPLAY
}

/**
 * Starts the first installed browser that can show the launcher. A website is shown by the same browser as the
 * launcher.
 */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const programs = options.launcher ? [options.launcher.program] : findBrowsers()
  for (const program of programs.slice(0, -1)) {
    const browser = await startProgram(program, options, 20_000).catch(() => null)
    if (browser) return browser
  }
  // A first start reads much from the disk, and a virus scanner may check all of it.
  return startProgram(programs.at(-1) ?? '', options, 60_000)
}

/**
 * Starts one browser. Tries again only when the next start can have another result, since each start can disturb the
 * user.
 */
async function startProgram(
  program: string,
  { folder, launcher, log }: BrowserOptions,
  timeoutMs: number,
): Promise<Browser> {
  // browsers can't read each other's profiles
  const ownFolder = path.join(folder, path.parse(program).name)
  writeFirstPreferences(ownFolder)
  // The launcher's page loads only when its address is requested again. The flags name the address nevertheless, so
  // that the browser starts the right process for it at once, instead of a second one after that of an empty page.
  const defaultFlags = launcher
    ? [...browserFlags(ownFolder, 'site'), ...windowFlags(emptyPage)]
    : [...browserFlags(ownFolder, 'launcher'), ...windowFlags(`${pageOrigin}/`)]
  const start = async (...extraFlags: string[]) => {
    try {
      const flags = [...defaultFlags, ...extraFlags]
      return await startBrowserProcess(program, { flags, env: environmentFor(ownFolder), timeoutMs })
    } catch (error) {
      log(`${program}: ${error instanceof BrowserEnded ? error.reason : errorText(error)}`)
      throw error
    }
  }
  const sandboxFlags = process.getuid?.() === 0 ? withoutSandbox : []
  const tryInTurn = async ([flags = [], ...laterFlags]: readonly (readonly string[])[]): Promise<Browser> => {
    try {
      return await start(...flags)
    } catch (error) {
      if (!(error instanceof BrowserEnded) || laterFlags.length === 0) throw error
      const hasHandedOver = error.exitCode === 0 || error.exitCode === folderInUse
      // Foreign pages run in this browser too, so turn the sandbox off only when the browser can't start with it.
      if (!hasHandedOver) return start(...withoutSandbox, '--disable-gpu-sandbox')
      await untilFree(ownFolder)
      return tryInTurn(laterFlags)
    }
  }
  // The last flag shows a bar above the page, which is better than no window.
  return tryInTurn([sandboxFlags, sandboxFlags, [...sandboxFlags, '--enable-automation']])
}

/** `--test-type` hides the bar that warns of `--no-sandbox`. */
const withoutSandbox = ['--no-sandbox', '--test-type']

/**
 * Removes a variable that installers leave behind: with it, Windows makes the browser restart itself, out of our
 * control.
 */
function environmentFor(folder: string): NodeJS.ProcessEnv {
  return { ...environmentWithout('__COMPAT_LAYER'), BREAKPAD_DUMP_LOCATION: path.join(folder, 'Crash Reports') }
}

/** Only Windows leaves a window where it is placed, so that it can wait off-screen until it has something to show. */
export const opensOffScreen = process.platform === 'win32'

/**
 * First page of a website's browser. It is as dark as the launcher's window, since white would flash before the site
 * appears.
 */
export const emptyPage = 'data:text/html,%3Ctitle%3ELauncher%3C/title%3E%3Cbody%20bgcolor=%230F172A%3E'

function windowFlags(address: string): string[] {
  const page = `--app=${address}`
  if (runsHeadless()) return ['--headless=new', page]
  return opensOffScreen ? ['--window-position=-10000,0', page] : [page]
}

/** Exit code of a browser whose folder is still used by another one that no longer reacts. */
const folderInUse = 21

/** A browser that restarts itself uses its folder again within this time. */
const quietMs = 1000

/**
 * Waits until no browser uses the folder. A browser that is closing may accept a new start and close nevertheless; the
 * new one then exits with code 0. The same happens after a browser's own update: it restarts out of our control, uses
 * the folder again a moment later, and exits because nobody controls it.
 */
async function untilFree(folder: string): Promise<void> {
  const locks = ['lockfile', 'SingletonLock'].map(name => path.join(folder, name))
  const deadline = Date.now() + 10_000
  for (let freeSince = Date.now(); Date.now() < Math.min(freeSince + quietMs, deadline); await delay(100)) {
    if (locks.some(exists)) freeSince = Date.now()
  }
}

/**
 * True when a lock file exists, and also when Windows denies access, as it does for a file that is just being removed.
 */
function exists(file: string): boolean {
  try {
    return lstatSync(file, { throwIfNoEntry: false }) !== undefined
  } catch {
    return true
  }
}

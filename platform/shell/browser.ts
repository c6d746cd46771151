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
  /** For what the browser keeps; no other one may use it. */
  readonly folder: string
  /** The browser whose page shows the site that this one is for; null for the launcher's own page. */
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
  /** For a part of the page that the browser runs apart, such as a foreign frame. */
  sessionOf(id: string): ProtocolSession
  end(): Promise<void>
}

/** True when there is no screen to show a window on, or when `LAUNCHER_HEADLESS=1` asks for none. */
export function runsHeadless(environment: NodeJS.ProcessEnv = process.env): boolean {
  if (environment.LAUNCHER_HEADLESS === '1') return true
  return process.platform === 'linux' && !environment.DISPLAY && !environment.WAYLAND_DISPLAY
}

/** Where one browser does not show the launcher, the next one may. A site is shown by the one that shows the launcher. */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const programs = options.launcher ? [options.launcher.program] : findBrowsers()
  for (const program of programs.slice(0, -1)) {
    const browser = await startProgram(program, options, 20_000).catch(() => null)
    if (browser) return browser
  }
  // A first start reads much from the disk, and a guard may look into all of it.
  return startProgram(programs.at(-1) ?? '', options, 60_000)
}

/** Each start can cost the user something, so there is a further one only where it differs from those before. */
async function startProgram(
  program: string,
  { folder, launcher, log }: BrowserOptions,
  patience: number,
): Promise<Browser> {
  // browsers do not read each other's files
  const ownFolder = path.join(folder, path.parse(program).name)
  writeFirstPreferences(ownFolder)
  // The launcher's page comes only when it is asked for once more. Its address is named all the same: the browser then
  // starts the right process for it at once, and not a second one after that of an empty page.
  const usual = launcher
    ? [...browserFlags(ownFolder, 'site'), ...windowFlags(emptyPage)]
    : [...browserFlags(ownFolder, 'launcher'), ...windowFlags(`${pageOrigin}/`)]
  const start = async (...more: string[]) => {
    try {
      const flags = [...usual, ...more]
      return await startBrowserProcess(program, { flags, env: environmentFor(ownFolder), patience })
    } catch (error) {
      log(`${program}: ${error instanceof BrowserEnded ? error.reason : errorText(error)}`)
      throw error
    }
  }
  const asUsual = process.getuid?.() === 0 ? withoutSandbox : []
  const startInTurn = async ([flags = [], ...later]: readonly (readonly string[])[]): Promise<Browser> => {
    try {
      return await start(...flags)
    } catch (error) {
      if (!(error instanceof BrowserEnded) || later.length === 0) throw error
      const hasMovedOn = error.exitCode === 0 || error.exitCode === folderInUse
      // Foreign pages run here too, so the sandbox goes only where the browser cannot start with it.
      if (!hasMovedOn) return start(...withoutSandbox, '--disable-gpu-sandbox')
      await untilFree(ownFolder)
      return startInTurn(later)
    }
  }
  // The last flag brings a bar over the page, which is better than no window.
  return startInTurn([asUsual, asUsual, [...asUsual, '--enable-automation']])
}

/** The second flag hides the bar that warns of the first. */
const withoutSandbox = ['--no-sandbox', '--test-type']

/** Windows has browsers start themselves anew, out of our reach, when this variable comes from an installer. */
function environmentFor(folder: string): NodeJS.ProcessEnv {
  return { ...environmentWithout('__COMPAT_LAYER'), BREAKPAD_DUMP_LOCATION: path.join(folder, 'Crash Reports') }
}

/** Windows leaves a window where it is asked to be, so that one can wait there until it has something to show. */
export const opensOutOfSight = process.platform === 'win32'

/** What the browser of a site shows at first: as dark as the launcher's window, since white would flash before the site. */
export const emptyPage = 'data:text/html,%3Ctitle%3ELauncher%3C/title%3E%3Cbody%20bgcolor=%230F172A%3E'

function windowFlags(address: string): string[] {
  const page = `--app=${address}`
  if (runsHeadless()) return ['--headless=new', page]
  return opensOutOfSight ? ['--window-position=-10000,0', page] : [page]
}

/** How a browser leaves when another one, which is not listening any more, still has its folder. */
const folderInUse = 21

/** Long enough for a browser that starts itself anew to come to its folder. */
const quietMs = 1000

/**
 * A browser that is still ending may take the start over and end all the same; the newcomer then leaves with code 0. After
 * an update of its own a browser does so, too, and starts anew out of our reach: it takes the folder a moment later, finds
 * that nobody drives it, and ends.
 */
async function untilFree(folder: string): Promise<void> {
  const locks = ['lockfile', 'SingletonLock'].map(name => path.join(folder, name))
  const deadline = Date.now() + 10_000
  for (let freeSince = Date.now(); Date.now() < Math.min(freeSince + quietMs, deadline); await delay(100)) {
    if (locks.some(isThere)) freeSince = Date.now()
  }
}

/** Windows refuses a look at a file that is just being removed. */
function isThere(file: string): boolean {
  try {
    return lstatSync(file, { throwIfNoEntry: false }) !== undefined
  } catch {
    return true
  }
}

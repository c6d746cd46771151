import path from 'node:path'
import { existsIfReadable } from '../file-lookup.ts'
import type { Hive } from '../registry.ts'
import { readNumber, readText } from '../windows-registry.ts'

/** Reasons why no window can be shown, as the user reads them. */
export const browserProblems = {
  missing: 'No browser was found that can show the launcher. Please install Microsoft Edge or Google Chrome.',
  endsAtOnce:
    'The browser ends as soon as it starts. Restart the computer; if that does not help, install Microsoft Edge or Google Chrome again.',
  disobedient:
    'The browser does not obey the launcher. On a managed computer the policies RemoteDebuggingAllowed and DeveloperToolsAvailability forbid it: ask its administrator to allow it for Microsoft Edge or Google Chrome.',
  sharedFolder:
    'The policy UserDataDir makes the browser keep everything in one folder, so the launcher would disturb your own browser windows. Ask the administrator of this computer to remove it for Microsoft Edge or Google Chrome.',
} as const

/**
 * Returns the browsers that can show the launcher, the best first: only `LAUNCHER_BROWSER` if it is set, otherwise one
 * of each installed kind.
 */
export function findBrowsers(environment: NodeJS.ProcessEnv = process.env): readonly string[] {
  const chosen = environment.LAUNCHER_BROWSER
  if (chosen) {
    if (existsIfReadable(chosen)) return [chosen]
    throw new Error(`LAUNCHER_BROWSER names a program that does not exist: ${chosen}`)
  }
  return process.platform === 'win32' ? findOnWindows(environment) : findOnLinux(environment)
}

function findOnWindows(environment: NodeJS.ProcessEnv): string[] {
  const folders = ['ProgramFiles(x86)', 'ProgramFiles', 'LOCALAPPDATA'].flatMap(name => environment[name] || [])
  const found = browsersOnWindows.flatMap(({ program, name }) => {
    const defaultPaths = folders.map(folder => path.join(folder, name, 'Application', program))
    const registered = readSetting(`Microsoft\\Windows\\CurrentVersion\\App Paths\\${program}`, '', readText)
    const file = firstExisting([registered ?? '', ...defaultPaths])
    return file ? [{ file, name }] : []
  })
  const allowed = found.filter(({ name }) => forbiddenBy(name) === null)
  if (allowed.length > 0) return allowed.map(({ file }) => file)
  const [first] = found
  throw new Error(first ? browserProblems[forbiddenBy(first.name) ?? 'disobedient'] : browserProblems.missing)
}

const browsersOnWindows = [
  { program: 'msedge.exe', name: 'Microsoft\\Edge' },
  { program: 'chrome.exe', name: 'Google\\Chrome' },
]

/** Returns the problem that policies of a managed computer would cause, or null. */
function forbiddenBy(browser: string): 'disobedient' | 'sharedFolder' | null {
  const key = `Policies\\${browser}`
  // With these policies the browser would start, but ignore the launcher's commands
  if (readSetting(key, 'RemoteDebuggingAllowed', readNumber) === 0) return 'disobedient'
  if (readSetting(key, 'DeveloperToolsAvailability', readNumber) === 2) return 'disobedient'
  // The user's own windows would belong to the launcher's browser, and close with it
  return readSetting(key, 'UserDataDir', readText) ? 'sharedFolder' : null
}

/** Reads a setting that applies to all users of the computer, or else to this user. */
function readSetting<Value>(key: string, name: string, read: (hive: Hive, key: string, name: string) => Value | null) {
  return read('HKLM', `SOFTWARE\\${key}`, name) ?? read('HKCU', `SOFTWARE\\${key}`, name)
}

/** Prefers the known paths of the programs: names on the search path often belong to scripts around them. */
function findOnLinux(environment: NodeJS.ProcessEnv): string[] {
  const folders = (environment.PATH ?? '').split(':').filter(folder => folder !== '')
  const found = browsersOnLinux.flatMap(({ paths, names }) => {
    const onPath = names.flatMap(name => folders.map(folder => path.join(folder, name)))
    return firstExisting([...paths, ...onPath]) ?? []
  })
  if (found.length === 0) throw new Error(browserProblems.missing)
  return found
}

const browsersOnLinux = [
  {
    paths: ['/usr/lib/chromium/chromium', '/usr/lib/chromium-browser/chromium-browser'],
    names: ['chromium', 'chromium-browser'],
  },
  { paths: ['/opt/google/chrome/chrome'], names: ['google-chrome'] },
  { paths: ['/opt/microsoft/msedge/msedge'], names: ['microsoft-edge'] },
]

function firstExisting(paths: readonly string[]): string | undefined {
  return paths.find(file => file !== '' && existsIfReadable(file))
}

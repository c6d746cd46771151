import { existsSync } from 'node:fs'
import path from 'node:path'
import type { Hive } from '../registry.ts'
import { readNumber, readText } from '../windows-registry.ts'

/** Why there is no window, as the user is told. */
export const browserTroubles = {
  missing: 'No browser was found that can show the launcher. Please install Microsoft Edge or Google Chrome.',
  endsAtOnce:
    'The browser ends as soon as it starts. Restart the computer; if that does not help, install Microsoft Edge or Google Chrome again.',
  disobedient:
    'The browser does not obey the launcher. On a managed computer the policies RemoteDebuggingAllowed and DeveloperToolsAvailability forbid it: ask its administrator to allow it for Microsoft Edge or Google Chrome.',
} as const

/** The programs that can show the launcher, the best first: `LAUNCHER_BROWSER` alone, else one of each installed kind. */
export function findBrowsers(environment: NodeJS.ProcessEnv = process.env): readonly string[] {
  const chosen = environment.LAUNCHER_BROWSER
  if (chosen) {
    if (existsSync(chosen)) return [chosen]
    throw new Error(`LAUNCHER_BROWSER names a program that does not exist: ${chosen}`)
  }
  return process.platform === 'win32' ? findOnWindows(environment) : findOnLinux(environment)
}

function findOnWindows(environment: NodeJS.ProcessEnv): string[] {
  const folders = ['ProgramFiles(x86)', 'ProgramFiles', 'LOCALAPPDATA'].flatMap(name => environment[name] || [])
  const found = browsersOnWindows.flatMap(({ program, name }) => {
    const usual = folders.map(folder => path.join(folder, name, 'Application', program))
    const registered = setFor(`Microsoft\\Windows\\CurrentVersion\\App Paths\\${program}`, '', readText)
    const place = firstOf([registered ?? '', ...usual])
    return place ? [{ place, name }] : []
  })
  const obedient = found.filter(({ name }) => !isForbidden(name))
  if (obedient.length > 0) return obedient.map(({ place }) => place)
  throw new Error(found.length > 0 ? browserTroubles.disobedient : browserTroubles.missing)
}

const browsersOnWindows = [
  { program: 'msedge.exe', name: 'Microsoft\\Edge' },
  { program: 'chrome.exe', name: 'Google\\Chrome' },
]

/** Such a browser would start and stay silent. */
function isForbidden(browser: string): boolean {
  const policy = (name: string) => setFor(`Policies\\${browser}`, name, readNumber)
  return policy('RemoteDebuggingAllowed') === 0 || policy('DeveloperToolsAvailability') === 2
}

/** For all users of the computer, or else for this one. */
function setFor<Value>(key: string, name: string, read: (hive: Hive, key: string, name: string) => Value | null) {
  return read('HKLM', `SOFTWARE\\${key}`, name) ?? read('HKCU', `SOFTWARE\\${key}`, name)
}

/** What stands on the path is often a script around the real program, so the programs themselves come first. */
function findOnLinux(environment: NodeJS.ProcessEnv): string[] {
  const folders = (environment.PATH ?? '').split(':').filter(folder => folder !== '')
  const found = browsersOnLinux.flatMap(({ places, names }) => {
    const onPath = names.flatMap(name => folders.map(folder => path.join(folder, name)))
    return firstOf([...places, ...onPath]) ?? []
  })
  if (found.length === 0) throw new Error(browserTroubles.missing)
  return found
}

const browsersOnLinux = [
  {
    places: ['/usr/lib/chromium/chromium', '/usr/lib/chromium-browser/chromium-browser'],
    names: ['chromium', 'chromium-browser'],
  },
  { places: ['/opt/google/chrome/chrome'], names: ['google-chrome'] },
  { places: ['/opt/microsoft/msedge/msedge'], names: ['microsoft-edge'] },
]

function firstOf(places: readonly string[]): string | undefined {
  return places.find(place => place !== '' && existsSync(place))
}

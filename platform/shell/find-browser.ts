import { existsSync } from 'node:fs'
import path from 'node:path'
import { windowsCalls } from './windows-calls.ts'

/** The program that shows the launcher: `LAUNCHER_BROWSER`, else an installed browser of the Chromium family. */
export function findBrowser(environment: NodeJS.ProcessEnv = process.env): string {
  const chosen = environment.LAUNCHER_BROWSER
  if (chosen) {
    if (existsSync(chosen)) return chosen
    throw new Error(`LAUNCHER_BROWSER names a program that does not exist: ${chosen}`)
  }
  const isWindows = process.platform === 'win32'
  for (const place of isWindows ? placesOnWindows(environment) : placesOnLinux(environment)) {
    if (place && existsSync(place)) return place
  }
  const remedy = isWindows ? 'Microsoft Edge or Google Chrome' : 'Chromium'
  throw new Error(`No browser was found that can show the launcher. Please install ${remedy}.`)
}

function* placesOnWindows(environment: NodeJS.ProcessEnv): Generator<string | null> {
  const programFolders = ['ProgramFiles(x86)', 'ProgramFiles', 'LOCALAPPDATA'].map(name => environment[name])
  for (const [program, folder] of [
    ['msedge.exe', 'Microsoft\\Edge\\Application'],
    ['chrome.exe', 'Google\\Chrome\\Application'],
  ] as const) {
    yield windowsCalls().readAppPath(program)
    for (const start of programFolders) yield start ? path.join(start, folder, program) : null
  }
}

/** What stands on the path is often a script around the real program, so the programs themselves come first. */
function* placesOnLinux(environment: NodeJS.ProcessEnv): Generator<string> {
  yield '/usr/lib/chromium/chromium'
  yield '/usr/lib/chromium-browser/chromium-browser'
  yield '/opt/google/chrome/chrome'
  yield '/opt/microsoft/msedge/msedge'
  for (const name of ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge']) {
    for (const folder of (environment.PATH ?? '').split(':')) if (folder) yield path.join(folder, name)
  }
}

import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { inspect } from 'node:util'
import { desktopFolder } from '../../platform/desktop-folder.ts'
import { windowsFolder } from '../../platform/environment.ts'
import { userDataFolder } from '../../platform/folders.ts'
import { showErrorBox, showInNotepad } from '../../platform/shell/index.ts'
import { errorText } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { chosenLanguage, languageOf } from './page-language.ts'
import { openReleasePage, releasePage } from './release-page.ts'
import { CONFIG, isPackaged, state } from './shared.ts'
import { folderTrouble, startupErrorBox } from './startup-error.ts'
import { appVersion } from './version.ts'

export interface Diagnostics {
  readonly windowsVersion: string
  readonly backendExists: boolean
  readonly isFolderWritable?: boolean
  readonly issues: readonly string[]
  readonly [detail: string]: unknown
}

export function runSystemDiagnostics(): Diagnostics {
  const backendExists = existsSync(CONFIG.pythonBackend)
  const isFolderWritable = canWriteTo(userDataFolder())
  return {
    timestamp: new Date().toISOString(),
    platform: os.platform(),
    arch: os.arch(),
    release: os.release(),
    totalMemory: gigabytes(os.totalmem()),
    freeMemory: gigabytes(os.freemem()),
    launcherVersion: appVersion(),
    nodeVersion: process.version,
    isPackaged,
    backendPath: CONFIG.pythonBackend,
    backendExists,
    windowsVersion: windowsVersion(),
    isFolderWritable,
    issues: [
      ...(backendExists ? [] : [`后端程序文件不存在: ${CONFIG.pythonBackend}`]),
      ...(isFolderWritable ? [] : [`${folderTrouble}: ${userDataFolder()}`]),
    ],
  }
}

/** Its permissions can be wrong, and nothing works without it, the browser neither. */
function canWriteTo(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    rmdirSync(mkdtempSync(path.join(folder, 'probe-')))
    return true
  } catch {
    return false
  }
}

/** An exception that nobody caught: keeps a crash log and tells the user, with further issues that explain it. */
export async function reportCrash(error: unknown, issues: readonly string[] = []): Promise<void> {
  console.error('[FATAL] 未捕获异常:', error)
  const stack = error instanceof Error ? inspect(error) : errorText(error)
  state.logger?.error('[FATAL]', stack)
  writeCrashLog(stack)
  if (state.isQuitting) return
  const diagnostics = runSystemDiagnostics()
  // What else fails then is a consequence
  const further = diagnostics.isFolderWritable ? issues : []
  await showStartupError({ ...diagnostics, issues: [...diagnostics.issues, ...further], stack })
}

/** A process that ends must wait for it. */
export async function showStartupError(diagnostics: Diagnostics): Promise<void> {
  const { title, message, buttons } = startupErrorBox(diagnostics, languageOfBoxes())
  const page = releasePage()
  const pressed = await showErrorBox(title, message, page ? buttons : ['OK'])
  if (pressed === 1) await openReleasePage()
  if (pressed !== null || process.platform !== 'win32') return
  // What keeps the box away keeps the way to the page away, too, and the log may not lie where the user looks
  const details = Object.entries(diagnostics).map(([name, value]) => `${name}: ${value}`)
  await showInNotepad('launcher-error.txt', [title, message, page, details.join('\n')].filter(Boolean).join('\n\n'))
}

/** For what is shown outside the page. */
export function languageOfBoxes(): keyof Text {
  const ofSystem =
    process.platform === 'win32' ? new Intl.DateTimeFormat().resolvedOptions().locale : (process.env.LANG ?? '')
  return languageOf(chosenLanguage(), ofSystem)
}

function writeCrashLog(stack: string): void {
  try {
    const details = JSON.stringify(runSystemDiagnostics(), null, 2)
    const text = `Crash at ${new Date().toISOString()}\n${stack}\n\nDiagnostics:\n${details}`
    const desktop = desktopFolder()
    mkdirSync(desktop, { recursive: true })
    writeFileSync(path.join(desktop, 'launcher_crash_log.txt'), text)
  } catch {
    // the debug log has the stack too
  }
}

function gigabytes(bytes: number): string {
  return `${Math.round(bytes / 1024 ** 3)}GB`
}

function windowsVersion(): string {
  if (process.platform !== 'win32') return 'unknown'
  try {
    // With /u the text comes in Unicode; a Chinese Windows would write it in its own code page.
    const program = path.join(windowsFolder(), 'System32', 'cmd.exe')
    return execFileSync(program, ['/u', '/c', 'ver'], { encoding: 'utf16le', windowsHide: true, timeout: 5000 }).trim()
  } catch {
    return 'unknown'
  }
}

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { inspect } from 'node:util'
import { desktopFolder } from '../../platform/desktop-folder.ts'
import { windowsFolder } from '../../platform/environment.ts'
import { existsIfReadable } from '../../platform/file-lookup.ts'
import { userDataFolder } from '../../platform/folders.ts'
import { showErrorBox, showInNotepad } from '../../platform/shell/index.ts'
import { errorText } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { chosenLanguage, isChineseEdition, languageOf } from './page-language.ts'
import { openReleasePage, releasePage } from './release-page.ts'
import { CONFIG, isPackaged, state } from './shared.ts'
import { folderProblem, startupErrorBox } from './startup-error.ts'
import { appVersion } from './version.ts'

export interface Diagnostics {
  readonly windowsVersion: string
  readonly backendExists: boolean
  readonly isFolderWritable?: boolean
  readonly issues: readonly string[]
  readonly [detail: string]: unknown
}

export function runSystemDiagnostics(): Diagnostics {
  const backendExists = existsIfReadable(CONFIG.pythonBackend)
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
      ...(isFolderWritable ? [] : [`${folderProblem}: ${userDataFolder()}`]),
    ],
  }
}

/** Creates and removes a test folder. Neither the launcher nor its browser works without a writable data folder. */
function canWriteTo(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    rmdirSync(mkdtempSync(path.join(folder, 'probe-')))
    return true
  } catch {
    return false
  }
}

/**
 * Writes a crash log and shows an error box after an uncaught exception. `issues` are further explanations for the
 * user.
 */
export async function reportCrash(error: unknown, issues: readonly string[] = []): Promise<void> {
  // biome-ignore lint/style/noRestrictedGlobals: the log gets the stack
  console.error('[FATAL] 未捕获异常:', error)
  const stack = error instanceof Error ? inspect(error) : errorText(error)
  state.logger?.error('[FATAL]', stack)
  writeCrashLog(stack)
  if (state.isQuitting) return
  const diagnostics = runSystemDiagnostics()
  // If the data folder isn't writable, all other issues follow from that
  const otherIssues = diagnostics.isFolderWritable ? issues : []
  await showStartupError({ ...diagnostics, issues: [...diagnostics.issues, ...otherIssues], stack })
}

/** Shows an error box about a failed start. Wait for it before the process ends. */
export async function showStartupError(diagnostics: Diagnostics): Promise<void> {
  const { title, message, buttons } = startupErrorBox(diagnostics, messageBoxLanguage())
  const page = releasePage()
  const pressed = await showErrorBox(title, message, page ? buttons : ['OK'])
  if (pressed === 1) await openReleasePage()
  if (pressed !== null || process.platform !== 'win32') return
  // If Windows can't show the box, Notepad shows its text: the download page wouldn't open either, and users rarely
  // find the log
  const details = Object.entries(diagnostics).map(([name, value]) => `${name}: ${value}`)
  await showInNotepad('launcher-error.txt', [title, message, page, details.join('\n')].filter(Boolean).join('\n\n'))
}

/**
 * Language of message boxes that the main process shows on its own: the user's choice, otherwise that of the system. The
 * Chinese edition is always Chinese.
 */
export function messageBoxLanguage(): keyof Text {
  if (isChineseEdition()) return 'zh'
  const systemLanguage =
    process.platform === 'win32' ? new Intl.DateTimeFormat().resolvedOptions().locale : (process.env.LANG ?? '')
  return languageOf(chosenLanguage(), systemLanguage)
}

function writeCrashLog(stack: string): void {
  try {
    const details = JSON.stringify(runSystemDiagnostics(), null, 2)
    const text = `Crash at ${new Date().toISOString()}\n${stack}\n\nDiagnostics:\n${details}`
    const desktop = desktopFolder()
    mkdirSync(desktop, { recursive: true })
    writeFileSync(path.join(desktop, 'launcher_crash_log.txt'), text)
  } catch {
    // the debug log has the stack of the crash too
  }
}

function gigabytes(bytes: number): string {
  return `${Math.round(bytes / 1024 ** 3)}GB`
}

function windowsVersion(): string {
  if (process.platform !== 'win32') return 'unknown'
  try {
    // /u makes cmd print Unicode. Otherwise a Chinese Windows would use its own code page.
    const program = path.join(windowsFolder(), 'System32', 'cmd.exe')
    return execFileSync(program, ['/u', '/c', 'ver'], { encoding: 'utf16le', windowsHide: true, timeout: 5000 }).trim()
  } catch {
    return 'unknown'
  }
}

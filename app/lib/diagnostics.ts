import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { showErrorBox } from '../../platform/shell/index.ts'
import { errorText } from '../../shared/results.ts'
import { CONFIG, isPackaged, state } from './shared.ts'
import { appVersion } from './version.ts'

export interface Diagnostics {
  readonly windowsVersion: string
  readonly backendExists: boolean
  readonly issues: readonly string[]
  readonly [detail: string]: unknown
}

export function runSystemDiagnostics(): Diagnostics {
  const backendExists = existsSync(CONFIG.pythonBackend)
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
    issues: backendExists ? [] : [`后端程序文件不存在: ${CONFIG.pythonBackend}`],
  }
}

/** An exception that nobody caught: keeps a crash log and tells the user, with further issues that explain it. */
export async function reportCrash(error: unknown, issues: readonly string[] = []): Promise<void> {
  console.error('[FATAL] 未捕获异常:', error)
  const stack = (error instanceof Error && error.stack) || errorText(error)
  state.logger?.error('[FATAL]', stack)
  writeCrashLog(stack)
  if (state.isQuitting) return
  const diagnostics = runSystemDiagnostics()
  await showStartupError({ ...diagnostics, issues: [...diagnostics.issues, ...issues] })
}

/** A process that ends must wait for it. */
export function showStartupError(diagnostics: Diagnostics): Promise<void> {
  const lines = [
    '启动器无法正常启动',
    '',
    '系统诊断信息:',
    `- Windows版本: ${diagnostics.windowsVersion}`,
    `- 后端程序: ${diagnostics.backendExists ? '存在' : '不存在'}`,
    '',
    ...(diagnostics.issues.length > 0 ? ['发现的问题:', ...diagnostics.issues.map(issue => `- ${issue}`), ''] : []),
    '解决方案:',
    '1. 请重新启动电脑后再试一次',
    '2. 如果问题持续，请将桌面上的 launcher_crash_log.txt 发送给客服',
    '3. 可以尝试使用V1版本的启动器作为临时替代方案',
  ]
  return showErrorBox('启动失败 / Startup Failed', lines.join('\n'))
}

function writeCrashLog(stack: string): void {
  try {
    const details = JSON.stringify(runSystemDiagnostics(), null, 2)
    const text = `Crash at ${new Date().toISOString()}\n${stack}\n\nDiagnostics:\n${details}`
    const desktop = path.join(os.homedir(), 'Desktop')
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
    return execFileSync('cmd', ['/u', '/c', 'ver'], { encoding: 'utf16le', windowsHide: true, timeout: 5000 }).trim()
  } catch {
    return 'unknown'
  }
}

import { userDataFolder } from '../platform/folders.ts'
import type { NameLock } from '../platform/name-lock.ts'
import { endOwnProcess, startDetached } from '../platform/processes.ts'
import { lookForNetworkProxy } from '../platform/proxy.ts'
import { browserProblems } from '../platform/shell/find-browser.ts'
import type { Shell } from '../platform/shell/types.ts'
import { delay } from '../shared/async/time-limit.ts'
import { errorText } from '../shared/results.ts'
import { DebugLogger } from './debug-logger.ts'
import { warnAdministrator } from './lib/administrator.ts'
import { endAttachedBackends } from './lib/backend-process.ts'
import { reportCrash, runSystemDiagnostics, showStartupError } from './lib/diagnostics.ts'
import { type ChannelModuleEntry, registerIpcModules } from './lib/framework.ts'
import { saveLastChanges } from './lib/last-changes.ts'
import { createWindow, revealForSecondStart } from './lib/main-window.ts'
import { watchPage } from './lib/page-watch.ts'
import { callPython } from './lib/python-bridge.ts'
import { finishAfterWindow } from './lib/quit.ts'
import { Registry } from './lib/registry.ts'
import { obeyParentProcess } from './lib/remote-control.ts'
import { applySavedSettings } from './lib/saved-settings.ts'
import { CONFIG, isPackaged, log, state } from './lib/shared.ts'
import { appVersion } from './lib/version.ts'
import { changeVtsFolder } from './lib/vts-folder.ts'

const channelModules: readonly ChannelModuleEntry[] = [
  { name: 'app/ipc/models', load: () => import('./ipc/models.ts') },
  { name: 'app/ipc/vts-path', load: () => import('./ipc/vts-path.ts') },
  { name: 'app/ipc/shop', load: () => import('./ipc/shop.ts') },
  { name: 'app/ipc/account', load: () => import('./ipc/account.ts') },
  { name: 'app/ipc/official-live-presets', load: () => import('./ipc/official-live-presets.ts') },
  { name: 'app/ipc/auth', load: () => import('./ipc/auth.ts') },
  { name: 'app/ipc/douyin-report', load: () => import('./ipc/douyin-report.ts') },
  { name: 'app/ipc/free-models', load: () => import('./ipc/free-models.ts') },
  { name: 'app/ipc/system', load: () => import('./ipc/system.ts') },
  { name: 'app/ipc/update', load: () => import('./ipc/update.ts') },
  { name: 'app/ipc/control-panel', load: () => import('./ipc/control-panel.ts') },
  { name: 'app/ipc/web-views', load: () => import('./ipc/web-views.ts') },
]

/** True when the user has started the launcher again while it was quitting. */
let isRestartRequested = false

export function handleSecondStart(): void {
  if (state.isQuitting) isRestartRequested = true
  else void revealForSecondStart()
}

/** Runs the launcher until its process ends. Call it when the instance lock is taken and the browser is starting. */
export async function runLauncher(shell: Shell, lock: NameLock): Promise<void> {
  process.on('uncaughtException', error => void reportCrash(error))
  // Ignore write errors: the program that reads the console may have ended, and that is no crash.
  for (const console of [process.stdout, process.stderr]) console.on('error', () => {})

  state.shell = shell
  startLogger()
  changeVtsFolder(folderFromCommandLine(process.argv))
  applySavedSettings()
  Registry.registerLauncher()
  Registry.saveVirtualDrive(state.launcherSettings.virtualDrive)
  await registerIpcModules(channelModules)
  log().info('[IPC] 所有处理器已注册')

  const window = await createWindow(shell, () => quit(lock))
  watchPage(window)
  obeyParentProcess(window)
  warnAdministrator(window)
  // SIGINT comes from a terminal, SIGTERM when the desktop session ends. Both close the window, as the user does.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void window.close())
  window.on('loaded', cleanUpTemporaryFiles)
  window.on('loaded', () => lookForNetworkProxy().catch(error => log().warn('[Proxy]', errorText(error))))
  log().info('[App] 启动完成')
}

async function quit(lock: NameLock): Promise<void> {
  await finishAfterWindow().catch(error => log().error('清理失败:', errorText(error)))
  await Promise.all([endAttachedBackends(), state.shell?.close()])
  await saveLastChanges()
  // Don't restart during an update: the installer must find no launcher running.
  if (!state.isUpdating) await restartIfNeeded(lock)
  await endOwnProcess(0)
}

/**
 * Restarts the launcher if the user asked for it, or if the window has crashed. A crash in the first minute shows an
 * error instead.
 */
async function restartIfNeeded(lock: NameLock): Promise<void> {
  if (isRestartRequested) return restart(lock)
  if (!state.mainWindow?.isLost) return
  // If the window was lost because the Windows session ends, this process ends during the delay
  await delay(3000)
  if (process.uptime() > 60) return restart(lock)
  void lock.release()
  await showStartupError({ ...runSystemDiagnostics(), issues: [browserProblems.endsAtOnce] })
}

/** Releases the instance lock first, so that the new process doesn't take this one for a running launcher. */
async function restart(lock: NameLock): Promise<void> {
  void lock.release()
  const items = process.argv.slice(isPackaged ? 2 : 1)
  await startDetached(process.execPath, items, { folder: process.cwd(), hasWindow: true }).catch(error =>
    log().error('[App] 重新启动失败:', errorText(error)),
  )
}

function startLogger(): void {
  try {
    state.logger = new DebugLogger(userDataFolder())
    state.logger.info('=== 启动器启动 ===')
    state.logger.info('版本:', appVersion())
    state.logger.info('Python后端:', CONFIG.pythonBackend)
  } catch (error) {
    console.error('[Logger] 日志模块加载失败:', errorText(error))
  }
}

/** Reads `--vts=<folder>` from the command line. The last such argument counts. */
function folderFromCommandLine(items: readonly string[]): string | null {
  const given = items.findLast(item => item.startsWith('--vts='))
  return given?.slice('--vts='.length) || null
}

async function cleanUpTemporaryFiles(): Promise<void> {
  try {
    const result = await callPython('cleanup-temp')
    log().info('[Temp cleanup] 完成:', result)
  } catch (error) {
    log().info('[Temp cleanup] 跳过:', errorText(error))
  }
}

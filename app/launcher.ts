import { userDataFolder } from '../platform/folders.ts'
import type { HeldName } from '../platform/held-names.ts'
import { endOwnProcess, startDetached } from '../platform/processes.ts'
import { lookForNetworkProxy } from '../platform/proxy.ts'
import { browserTroubles } from '../platform/shell/find-browser.ts'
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

/** The user has started the launcher while it was ending. */
let isWantedAgain = false

export function startedAgain(): void {
  if (state.isQuitting) isWantedAgain = true
  else void revealForSecondStart()
}

/** From the first line of the log to the end of the process. The lock has been taken, and the browser is starting. */
export async function runLauncher(shell: Shell, lock: HeldName): Promise<void> {
  process.on('uncaughtException', error => void reportCrash(error))
  // Whoever read the console may have gone; writing on must not count as a crash.
  for (const console of [process.stdout, process.stderr]) console.on('error', () => {})

  state.shell = shell
  startLogger()
  state.currentVtsRoot = folderFromCommandLine(process.argv)
  applySavedSettings()
  Registry.registerLauncher()
  Registry.saveVirtualDrive(state.launcherSettings.virtualDrive)
  await registerIpcModules(channelModules)
  console.log('[IPC] 所有处理器已注册')

  const window = await createWindow(shell, () => quit(lock))
  watchPage(window)
  obeyParentProcess(window)
  warnAdministrator(window)
  // A desktop session that ends, or the terminal, asks for the same end as the user.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void window.close())
  window.on('loaded', cleanUpTemporaryFiles)
  window.on('loaded', () => lookForNetworkProxy().catch(error => log().warn('[Proxy]', errorText(error))))
  console.log('[App] 启动完成')
}

async function quit(lock: HeldName): Promise<void> {
  await finishAfterWindow().catch(error => console.error('清理失败:', errorText(error)))
  await Promise.all([endAttachedBackends(), state.shell?.close()])
  await saveLastChanges()
  // An installer must find no launcher running.
  if (!state.isUpdating) await followUp(lock)
  await endOwnProcess(0)
}

/** A window that has crashed comes back, but not again and again. */
async function followUp(lock: HeldName): Promise<void> {
  if (isWantedAgain) return startAgain(lock)
  if (!state.mainWindow?.isLost) return
  // When a session of Windows ends, this process ends meanwhile
  await delay(3000)
  if (process.uptime() > 60) return startAgain(lock)
  void lock.release()
  await showStartupError({ ...runSystemDiagnostics(), issues: [browserTroubles.endsAtOnce] })
}

/** Without its lock this launcher does not pass for a running one. */
async function startAgain(lock: HeldName): Promise<void> {
  void lock.release()
  const items = process.argv.slice(isPackaged ? 2 : 1)
  await startDetached(process.execPath, items, { folder: process.cwd(), hasWindow: true }).catch(error =>
    console.error('[App] 重新启动失败:', errorText(error)),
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

/** `--vts=<folder>`; of several the last one counts. */
function folderFromCommandLine(items: readonly string[]): string | null {
  const given = items.findLast(item => item.startsWith('--vts='))
  return given?.slice('--vts='.length) || null
}

async function cleanUpTemporaryFiles(): Promise<void> {
  try {
    const result = await callPython('cleanup-temp')
    console.log('[Temp cleanup] 完成:', result)
  } catch (error) {
    console.log('[Temp cleanup] 跳过:', errorText(error))
  }
}

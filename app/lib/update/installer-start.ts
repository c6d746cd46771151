import { spawn } from 'node:child_process'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { endResidentBackend } from '../backend-short-commands.ts'
import { log, state } from '../shared.ts'

/** Thrown when a valid installer could not be started. */
export class InstallerNotStarted extends Error {
  constructor(cause: unknown) {
    super('安装程序未能启动，可能已被 Windows、安全软件或您自己取消', { cause })
  }
}

/** Starts an installer that `validateInstallerFile` has accepted. */
export async function launchInstaller(file: string, size: number): Promise<void> {
  log().info(`[Update] 安装包校验通过: ${file} (${size} bytes)`)
  await endResidentBackend()
  try {
    if (!state.shell) throw new Error('There is no shell')
    await state.shell.openPath(file)
    log().info('[Update] 已通过系统 Shell 启动安装程序')
  } catch (error) {
    log().warn('[Update] 系统 Shell 启动安装程序失败，尝试直接启动:', errorText(error))
    const processId = await launchInstallerDetached(file).catch(cause => Promise.reject(new InstallerNotStarted(cause)))
    log().info(`[Update] 安装程序已直接启动，pid=${processId}`)
  }
}

async function launchInstallerDetached(file: string): Promise<number | undefined> {
  const installer = spawn(file, [], { detached: true, stdio: 'ignore', windowsHide: false })
  const started = new Promise<void>((resolve, reject) => installer.once('spawn', resolve).once('error', reject))
  await Promise.race([started, delay(1500)])
  installer.unref()
  return installer.pid
}

/** Closes the launcher once its answer has reached the page. `isUpdating` prevents a second stop of the runtime. */
export function quitForUpdate(): void {
  state.isUpdating = true
  setTimeout(() => void state.mainWindow?.close().catch(() => {}), 100)
}

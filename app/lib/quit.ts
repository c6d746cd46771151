import { errorText, type Result } from '../../shared/results.ts'
import { endAttachedBackends, switches } from './backend-process.ts'
import { callPython } from './python-bridge.ts'
import { finishTasks } from './quit-tasks.ts'
import { isVerifiedStop, waitForRuntimeStop } from './runtime-stop-coordinator.ts'
import { log, state } from './shared.ts'
import { lastVtsFolder } from './vts-folder.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** Cleans up after the window has closed. The caller ends the process afterwards. */
export async function finishAfterWindow(): Promise<void> {
  state.isQuitting = true
  log().info('窗口关闭，清理资源...')
  await Promise.all([vtsLiveBridge.closeAll(), finishTasks()])
  // The update has already stopped the runtime, and its installer is running
  if (state.isUpdating) return
  // End the remaining commands: nobody waits for their answers, and a hanging one would delay stopping the runtime.
  await endAttachedBackends()
  // If the window has crashed, keep the model in VTube Studio.
  const isStopWanted = state.stopModelOnLauncherExit && !state.mainWindow?.isLost
  if (!isStopWanted && (await mayRuntimeStay())) return
  await stopRuntime()
}

/** True when the runtime may keep running because its watchdog guards it, or when it is already gone. */
async function mayRuntimeStay(): Promise<boolean> {
  try {
    const args = { mount: driveSetting(), vts: lastVtsFolder() }
    // A busy computer can take long to answer, and a wrong guess takes the avatar off the stage
    const status = await callPython('runtime-mount-status', args, { timeoutMs: 20_000 })
    if (!status.success) throw new Error(reasonOf(status) || 'no status')
    if (status.watchdog_active === true) return true
    if (status.runtime_released === true && status.launcher_runtime_evidence !== true) return true
    const { runtime_released, launcher_runtime_evidence, mount_path_exists } = status
    const { launcher_projection_present, slow_runtime_present } = status
    log().warn('[Quit] 运行时未受守护，执行停止流程:', {
      runtime_released,
      launcher_runtime_evidence,
      mount_path_exists,
      launcher_projection_present,
      slow_runtime_present,
    })
  } catch (error) {
    log().warn('[Quit] 运行时状态检查失败:', errorText(error))
  }
  return false
}

/**
 * Stops the model runtime, but not VTube Studio. If the stop can't be verified, the drive stays mounted so that its
 * changes can be recovered.
 */
async function stopRuntime(): Promise<void> {
  try {
    const result = await waitForRuntimeStop(
      { vts: state.currentVtsRoot, mount: driveSetting(), ...switches({ skip_vts: true }) },
      { timeoutMs: 120_000, timeoutMessage: 'stop timeout' },
    )
    if (!isVerifiedStop(result)) throw new Error(reasonOf(result) || '模型缓存或加密盘状态未能安全确认')
    state.runtimeWatchdogStarted = false
  } catch (error) {
    log().error('清理失败:', errorText(error))
    log().warn('停止流程未验证成功，保留加密盘以避免打断模型缓存回存')
  }
}

function reasonOf({ error, message }: Result): string {
  return error || message || ''
}

function driveSetting(): string {
  return state.launcherSettings.virtualDrive || 'O'
}

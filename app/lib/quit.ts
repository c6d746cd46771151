import { errorText, type Result } from '../../shared/results.ts'
import { endAttachedBackends, switches } from './backend-process.ts'
import { finishWorks } from './last-works.ts'
import { callPython } from './python-bridge.ts'
import { Registry } from './registry.ts'
import { isVerifiedStop, waitForRuntimeStop } from './runtime-stop-coordinator.ts'
import { log, state } from './shared.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** What remains to be done after the window has closed. The caller ends the process when this is done. */
export async function finishAfterWindow(): Promise<void> {
  state.isQuitting = true
  console.log('窗口关闭，清理资源...')
  await Promise.all([vtsLiveBridge.closeAll(), finishWorks()])
  // An update has stopped the runtime itself, and its installer is there
  if (state.isUpdating) return
  // Nobody waits for these any more, and one that hangs would hold up the stop.
  await endAttachedBackends()
  // A crash must not take the avatar off the stage.
  const isStopWanted = state.stopModelOnLauncherExit && !state.mainWindow?.isLost
  if (!isStopWanted && (await mayRuntimeStay())) return
  await stopRuntime()
}

/** A runtime stays as it is when its watchdog guards it, or when it has been released and nothing of it remains. */
async function mayRuntimeStay(): Promise<boolean> {
  try {
    const args = { mount: driveSetting(), vts: state.currentVtsRoot || Registry.getVtsPath() }
    const status = await callPython('runtime-mount-status', args, { timeoutMs: 8000 })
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

/** VTube Studio keeps running. A stop that cannot be verified leaves the drive mounted for a later recovery. */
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

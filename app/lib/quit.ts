import { isRecord } from '../shared/records.ts'
import { payloadOf } from '../shared/results.ts'
import { callPython } from './python-bridge.ts'
import { Registry } from './registry.ts'
import { isVerifiedStop, waitForRuntimeStop } from './runtime-stop-coordinator.ts'
import { state } from './shared.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** What remains to be done after the window has closed. The caller ends the process when this is done. */
export async function finishAfterWindow(): Promise<void> {
  state.isQuitting = true
  console.log('窗口关闭，清理资源...')
  await vtsLiveBridge.closeAll()
  // An update stops the runtime itself before it hands over to the installer.
  if (state.isUpdating) return
  if (!state.stopModelOnLauncherExit && (await mayRuntimeStay())) return
  await stopRuntime()
}

/** A runtime stays as it is when its watchdog guards it, or when it has been released and nothing of it remains. */
async function mayRuntimeStay(): Promise<boolean> {
  try {
    const args = { mount: driveSetting(), vts: state.currentVtsRoot || Registry.getVtsPath() }
    const answer = await callPython('runtime-mount-status', args, { timeoutMs: 8000 })
    const status = payloadOf(answer)
    if (!isRecord(answer) || status.success === false) throw new Error(String(status.error ?? 'no status'))
    if (status.watchdog_active === true) return true
    if (status.runtime_released === true && status.launcher_runtime_evidence !== true) return true
    const { runtime_released, launcher_runtime_evidence, mount_path_exists } = status
    const { launcher_projection_present, slow_runtime_present } = status
    warn('[Quit] 运行时未受守护，执行停止流程:', {
      runtime_released,
      launcher_runtime_evidence,
      mount_path_exists,
      launcher_projection_present,
      slow_runtime_present,
    })
  } catch (error) {
    warn('[Quit] 运行时状态检查失败:', error)
  }
  return false
}

/** VTube Studio keeps running. A stop that cannot be verified leaves the drive mounted for a later recovery. */
async function stopRuntime(): Promise<void> {
  try {
    const result = await waitForRuntimeStop(
      { vts: state.currentVtsRoot, skip_vts: true, mount: driveSetting() },
      { timeoutMs: 120_000, timeoutMessage: 'stop timeout' },
    )
    if (!isVerifiedStop(result)) throw new Error(reasonOf(result))
    state.runtimeWatchdogStarted = false
  } catch (error) {
    console.error('清理失败:', error)
    warn('停止流程未验证成功，保留加密盘以避免打断模型缓存回存')
  }
}

function reasonOf(result: unknown): string {
  const stop = payloadOf(result)
  const envelope = isRecord(result) ? result : {}
  const reason = stop.error || stop.message || envelope.error || envelope.message
  return String(reason || '模型缓存或加密盘状态未能安全确认')
}

function driveSetting(): string {
  return state.launcherSettings.virtualDrive || 'O'
}

function warn(message: string, detail?: unknown): void {
  const details = detail === undefined ? [] : [detail instanceof Error ? detail.message : detail]
  if (state.logger) state.logger.warn(message, ...details)
  else console.warn(message, ...details)
}

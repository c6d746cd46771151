/*
 * Answers the page's requests about the system around it: settings, drive letter, start with
 * Windows, the main window and the launcher's exit. Simple ones read or change shared state at
 * once, while those about the runtime ask the Python backend first. The drive letter lives in
 * three places, the stored settings, the registry and `state`, and `setVirtualDrive` keeps them in
 * step. For autostart, the registry is read again after each backend command, so that the answer
 * tells what is really set.
 */
import { driveExists } from '../../platform/drives.ts'
import type { ShellWindow } from '../../platform/shell/types.ts'
import { trimmedText } from '../../shared/records.ts'
import { type AnyAnswer, errorText, type Result } from '../../shared/results.ts'
import { settingsKey } from '../../shared/stored-keys.ts'
import { driveLetter } from '../../shared/virtual-drive.ts'
import { registerHandlers } from '../bridge/host.ts'
import {
  type RuntimeAutostartAnswer,
  type RuntimeAutostartRequest,
  systemRequests,
  type VirtualDriveAnswer,
} from '../bridge/system.ts'
import { switches } from '../lib/backend-process.ts'
import { openInSystem } from '../lib/external-links.ts'
import { endExclusiveCommand } from '../lib/live-bridge/exclusive-commands.ts'
import { extendStartTimeout, stopStartTimeout } from '../lib/page-watch.ts'
import { type BackendArguments, callPython, invokePythonSafe } from '../lib/python-bridge.ts'
import { Registry } from '../lib/registry.ts'
import {
  changeSharedRendererState,
  readNextPanelPortion,
  readRecordsForPage,
  readSettings,
  readSharedRendererStateKey,
  resultOfReading,
  writeSharedRendererStateKey,
} from '../lib/renderer-state.ts'
import { isVerifiedStop, waitForRuntimeStop } from '../lib/runtime-stop-coordinator.ts'
import { runtimeWatchdog } from '../lib/runtime-watchdog.ts'
import { log, normalizeVirtualDrive, state } from '../lib/shared.ts'
import { appVersion } from '../lib/version.ts'
import { lastVtsFolder } from '../lib/vts-folder.ts'

const success = { success: true } as const

export function register(): void {
  registerHandlers(systemRequests, {
    readSharedStateSync: key => readSharedRendererStateKey(key),
    readSettingsSync() {
      // Reading settings is a sign of life from a page that is starting, so it gets more time. The
      // portions below ask for the long extension.
      extendStartTimeout({ isLong: false })
      return readRecordsForPage()
    },
    readNextPanelPortion() {
      extendStartTimeout({ isLong: true })
      return readNextPanelPortion()
    },
    checkSettings: resultOfReading,
    writeSharedStateSync: (key, value) => ({ success: writeSharedRendererStateKey(key, value) }),
    changeSharedState: changeSharedRendererState,
    readVirtualDriveSync: currentDrive,

    getVirtualDrive() {
      const mount = currentDrive()
      // Reading the letter can also write: a registry copy that differs is brought up to date
      // here.
      return { ...success, mount, registrySynced: mirrorDrive(mount) }
    },
    setVirtualDrive,
    async checkDriveExists(letter) {
      // Only a single letter gets as far as the drive check; `C:` or an empty text answers false
      // straight away.
      return { exists: /^[A-Z]$/i.test(String(letter)) && (await driveExists(letter.toUpperCase())) }
    },

    setRuntimeAutostart,
    async getRuntimeAutostart() {
      const command = await Registry.getRuntimeAutostartCommand()
      return { ...success, enabled: Boolean(command), command }
    },

    setTopmost: topmost =>
      withWindow(async window => {
        await window.setTopmost(topmost === true)
        if (topmost === true) await window.focus()
      }),
    flashWindow: () =>
      withWindow(async window => {
        // The timer is set before the window calls, so the window stops flashing even if one of
        // them fails. It looks the window up again, as the window may have closed within the 3
        // seconds, and `unref` keeps the timer from holding the process open.
        setTimeout(() => {
          withWindow(async current => {
            await current.setTopmost(false)
            await current.setFlashing(false)
          })
        }, 3000).unref()
        await window.setTopmost(true)
        await window.focus()
        await window.setFlashing(true)
      }),
    focusInputWindow: () =>
      withWindow(async window => {
        await window.focus()
        await window.focusContent()
      }),

    openExternal: openInSystem,
    chosenFilePath: async selector => (await state.mainWindow?.chosenFilePath(String(selector))) ?? '',
    endExclusiveCommand,
    getLogPath: () => state.logger?.getLogPath() ?? null,
    getAppVersion: () => appVersion(),
    // The page has started, so the start timeout ends and the watch for hangs takes over.
    reportPageStart() {
      stopStartTimeout()
      state.mainWindow?.watchForHangs()
      return success
    },

    setStopModelOnLauncherExit: setStopAtExit,
    setCloseVtsOnExit: setStopAtExit,
    // Accepts the old setting without storing it, so that a page which still sends it gets a
    // normal answer.
    setKeepVtsModelLoadedOnExit(value) {
      log().info('[设置] 忽略旧的保留模型设置:', value === true)
      return success
    },
    setPlainTextureFiles(value) {
      // Only an explicit `false` turns this off; a missing value counts as on.
      state.launcherSettings.plainTextureFiles = value !== false
      log().info('[设置] 模型贴图明文落盘:', state.launcherSettings.plainTextureFiles)
      return success
    },
  })
}

/**
 * Serves two requests that set the same flag, so the later call wins.
 */
function setStopAtExit(value: boolean): Result {
  state.stopModelOnLauncherExit = value === true
  log().info('[设置] 关闭启动器时停止模型:', state.stopModelOnLauncherExit)
  return success
}

function currentDrive(): string {
  // The setting in memory comes first. The registry is read only when that is empty.
  return normalizeVirtualDrive(state.launcherSettings.virtualDrive || Registry.getVirtualDrive())
}

/**
 * Copies the drive letter to the registry, where the installer reads it. An older launcher may have left another letter
 * there.
 */
function mirrorDrive(letter: string): boolean {
  // `||` skips the write when the registry already holds the letter.
  const synced = Registry.getVirtualDrive() === letter || Registry.saveVirtualDrive(letter)
  if (!synced) log().warn('[设置] 虚拟盘符注册表镜像同步失败，继续使用共享配置:', letter)
  return synced
}

/**
 * Checks the cheap conditions first, then the runtime, and saves only after that. Input such as
 * `x:` becomes `X`, and the present letter returns early without a look at the runtime.
 */
async function setVirtualDrive(requested: string): Promise<VirtualDriveAnswer> {
  const mount = driveLetter(String(requested ?? ''))
  if (!mount) return driveFailure('INVALID_VIRTUAL_DRIVE', 'Invalid virtual drive letter')
  const current = currentDrive()
  if (mount === current) return { ...success, mount, unchanged: true, registrySynced: mirrorDrive(mount) }

  // The second argument is the answer if a runtime start gets in between while the check is still
  // running.
  const refusal = await runtimeWatchdog.unlessRuntimeStarts(() => reasonToKeepDrive(current), runtimeActive(current))
  if (refusal) return refusal
  if (!Registry.saveVirtualDrive(mount)) return saveFailure
  // The registry was written first, so a failed save of the settings puts the old letter back
  // there. `rollbackFailed` is true if that fails too, and registry and settings may then differ.
  if (!storeDrive(mount)) return { ...saveFailure, rollbackFailed: !Registry.saveVirtualDrive(current) }
  // Memory changes last, so that after a failed save the launcher goes on with the old letter.
  state.launcherSettings.virtualDrive = mount
  log().info('[设置] 虚拟盘符:', mount)
  return { ...success, mount }
}

const saveFailure = driveFailure('VIRTUAL_DRIVE_SAVE_FAILED', 'Unable to save the virtual drive setting.')

function driveFailure(code: string, error: string): VirtualDriveAnswer {
  return { success: false, code, error }
}

/**
 * Returns why the drive letter can't change: a running runtime uses it. A runtime that only waits for VTube Studio is
 * stopped instead.
 */
async function reasonToKeepDrive(current: string): Promise<VirtualDriveAnswer | null> {
  const vts = lastVtsFolder()
  const answer = await invokePythonSafe('runtime-mount-status', { vts, mount: current })
  // An unknown status counts as a reason to refuse, because a runtime might be using the drive.
  if (!answer.success) {
    const reason = answer.error || 'Unable to verify the current encrypted runtime.'
    return driveFailure('VIRTUAL_DRIVE_STATUS_UNAVAILABLE', reason)
  }
  const { active, waits_for_vts } = answer
  // The order matters: the stop runs only for a runtime that is active and merely waiting. A
  // runtime in use is never stopped from here.
  const isFree = active !== true || (waits_for_vts === true && (await isStopped(vts, current)))
  return isFree ? null : runtimeActive(current)
}

function runtimeActive(mount: string): VirtualDriveAnswer {
  return { ...driveFailure('VIRTUAL_DRIVE_RUNTIME_ACTIVE', `Encrypted runtime ${mount}: is still active.`), mount }
}

async function isStopped(vts: string | null, mount: string): Promise<boolean> {
  const stop = waitForRuntimeStop({ vts, mount, ...switches({ skip_vts: true }) })
  // A stop that rejects counts as not stopped, and the letter stays.
  return stop.then(isVerifiedStop, () => false)
}

function storeDrive(virtualDrive: string): boolean {
  try {
    // The spread keeps the other settings, as the key is written as a whole. If reading or writing
    // throws, the caller gets `false` and can restore the registry.
    return writeSharedRendererStateKey(settingsKey, { ...readSettings(), virtualDrive })
  } catch {
    return false
  }
}

async function setRuntimeAutostart(payload: RuntimeAutostartRequest): Promise<RuntimeAutostartAnswer> {
  const enabled = payload.enabled === true
  const vts = trimmedText(payload.vtsPath || state.currentVtsRoot)
  // Only switching on needs the folder; switching off works without one.
  if (enabled && !vts) return { success: false, error: 'Please select the VTube Studio folder first.' }
  // A renewal must not undo the user's choice in Windows. It ends here, before any backend call.
  if (payload.isRenewal && Registry.isRuntimeAutostartOff()) return { success: true, enabled: false, command: null }
  const common: BackendArguments = {
    vts,
    ...switches({
      global_edition: payload.global_edition === true,
      disable_plain_textures: payload.plainTextureFiles === false,
    }),
    mount: state.launcherSettings.virtualDrive || 'O',
  }
  try {
    const answer = enabled
      ? await registerAutostart(common, payload)
      : await callPython('runtime-unregister-autostart', { ...common, ...switches({ stop_runtime: true }) })
    // `await` is needed here: without it, a rejection in `autostartAnswer` would pass by the
    // `catch` below.
    return await autostartAnswer(enabled, answer)
  } catch (error) {
    // The command may have failed halfway, so `enabled` comes from the registry and not from the
    // request.
    return {
      success: false,
      enabled: (await Registry.getRuntimeAutostartCommand()) !== null,
      command: null,
      error: errorText(error) || autostartFailure,
    }
  }
}

function registerAutostart(common: BackendArguments, payload: RuntimeAutostartRequest): Promise<AnyAnswer> {
  return callPython('runtime-register-autostart', {
    ...common,
    launcher_exe: process.execPath,
    launcher_version: appVersion(),
    update_api_url: trimmedText(payload.updateApiUrl),
    update_edition: trimmedText(payload.edition),
    update_token: trimmedText(payload.updateToken),
  })
}

const autostartFailure = 'Failed to update Windows startup settings.'

async function autostartAnswer(enabled: boolean, answer: AnyAnswer): Promise<RuntimeAutostartAnswer> {
  // Switching off clears the registry entry even when the backend reported a failure. Switching on
  // lifts a block in Windows only after the backend has succeeded.
  if (!enabled) await Registry.setRuntimeAutostart(false)
  else if (answer.success) Registry.allowRuntimeAutostart()
  const detected = await Registry.getRuntimeAutostartCommand()
  // Switching off is done only when no command is left. If the backend reports success but one is
  // still found, the answer is `success: false` with `enabled: true`.
  const done = answer.success && (enabled || detected === null)
  return {
    success: done,
    enabled: done ? enabled : detected !== null,
    command: done && enabled ? detected : null,
    error: done ? '' : answer.error || autostartFailure,
  }
}

/** Does nothing without a window. If the window closes meanwhile, that isn't logged as an error. */
async function withWindow(act: (window: ShellWindow) => Promise<void>): Promise<Result> {
  const window = state.mainWindow
  if (!window || window.destroyed) return success
  try {
    await act(window)
  } catch (error) {
    if (!/destroyed/i.test(errorText(error))) log().error('[Window] 操作主窗口失败:', errorText(error))
  }
  // Failures of the window end in the log, so the page gets success in each case.
  return success
}

import { rmSync } from 'node:fs'
import path from 'node:path'
import { existsIfReadable } from '../../platform/file-lookup.ts'
import { runPowerShell } from '../../platform/powershell.ts'
import { deleteRegistryValue, readRegistryText, writeRegistryText } from '../../platform/registry.ts'
import { allowStartupEntry, isStartupEntryOff } from '../../platform/startup-entry.ts'
import { errorText } from '../../shared/results.ts'
import { DEFAULT_VIRTUAL_DRIVE, driveLetter } from '../../shared/virtual-drive.ts'
import { log } from './shared.ts'
import { appVersion } from './version.ts'

const LAUNCHER_KEY = String.raw`SOFTWARE\Tavrin\Vessarine`
const VTS_KEY = String.raw`SOFTWARE\Tavrin\VTubeStudio`
const RUN_KEY = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Run`
const RUNTIME_AUTOSTART_NAME = 'QuorelModelRuntime'

/**
 * Reads and writes the current user's registry and the startup entry of the model runtime. Failures are returned, never
 * thrown.
 */
export const Registry = {
  LAUNCHER_KEY,
  VTS_KEY,
  RUN_KEY,
  RUNTIME_AUTOSTART_NAME,

  read: readRegistryText,

  write(key: string, name: string, value: string): boolean {
    return reported(writeRegistryText(key, name, value), '[Registry] 写入失败:', name)
  },

  /** Deletes a registry value. True also when the value didn't exist. */
  remove(key: string, name: string): boolean {
    return reported(deleteRegistryValue(key, name), '[Registry] 删除失败:', name)
  },

  registerLauncher(): void {
    Registry.write(LAUNCHER_KEY, 'ExePath', process.execPath)
    Registry.write(LAUNCHER_KEY, 'Version', appVersion())
    log().info('[Registry] 已注册启动器:', process.execPath)
  },

  saveVtsPath: (vtsPath: string): boolean => Registry.write(VTS_KEY, 'Path', vtsPath),
  getVtsPath: (): string | null => Registry.read(VTS_KEY, 'Path'),

  /** Checks the saved letter by reading it back, since an upgrade with other rights can leave an old one behind. */
  saveVirtualDrive(value?: string): boolean {
    const letter = driveLetter(value || DEFAULT_VIRTUAL_DRIVE)
    if (!letter || !Registry.write(VTS_KEY, 'VirtualDrive', letter)) return false
    return Registry.getVirtualDrive() === letter
  },
  getVirtualDrive: (): string | null => driveLetter(Registry.read(VTS_KEY, 'VirtualDrive') ?? ''),

  /** Removes the startup entry in all its forms. Only the backend creates it. */
  async setRuntimeAutostart(_enabled: false): Promise<boolean> {
    const removed = [
      Registry.remove(RUN_KEY, RUNTIME_AUTOSTART_NAME),
      await Registry.unregisterRuntimeScheduledTask(),
      Registry.unregisterRuntimeStartupShortcut(),
    ]
    return removed.includes(true)
  },

  /** True when the user has switched off the startup entry in the Task Manager or in Windows' settings. */
  isRuntimeAutostartOff: (): boolean => isStartupEntryOff(RUNTIME_AUTOSTART_NAME),
  allowRuntimeAutostart: (): void => allowStartupEntry(RUNTIME_AUTOSTART_NAME),

  /** Returns what starts the model runtime when the user logs on, or null. */
  async getRuntimeAutostartCommand(): Promise<string | null> {
    if (Registry.isRuntimeAutostartOff()) return null
    if (await Registry.hasRuntimeScheduledTask()) return `[scheduled-task] ${RUNTIME_AUTOSTART_NAME}`
    if (Registry.hasRuntimeStartupShortcut()) return `[startup-shortcut] ${runtimeStartupShortcutPath()}`
    return Registry.read(RUN_KEY, RUNTIME_AUTOSTART_NAME)
  },

  unregisterRuntimeScheduledTask: (): Promise<boolean> =>
    isConfirmed(
      `Unregister-ScheduledTask -TaskName '${RUNTIME_AUTOSTART_NAME}' -Confirm:$false -ErrorAction SilentlyContinue; exit 0`,
    ),

  hasRuntimeScheduledTask: (): Promise<boolean> =>
    isConfirmed(
      `if (Get-ScheduledTask -TaskName '${RUNTIME_AUTOSTART_NAME}' -ErrorAction SilentlyContinue) { exit 0 } else { exit 1 }`,
    ),

  unregisterRuntimeStartupShortcut(): boolean {
    const shortcut = runtimeStartupShortcutPath()
    if (!shortcut) return false
    try {
      rmSync(shortcut, { force: true })
      return true
    } catch (error) {
      log().error('[Registry] remove startup shortcut failed:', errorText(error))
      return false
    }
  },

  hasRuntimeStartupShortcut(): boolean {
    const shortcut = runtimeStartupShortcutPath()
    return shortcut !== null && existsIfReadable(shortcut)
  },
}

function runtimeStartupShortcutPath(): string | null {
  const { APPDATA } = process.env
  if (!APPDATA) return null
  const startup = ['Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup']
  return path.join(APPDATA, ...startup, `${RUNTIME_AUTOSTART_NAME}.lnk`)
}

/** Runs a PowerShell script whose exit code is the answer: 0 for yes, 1 for no. */
async function isConfirmed(script: string): Promise<boolean> {
  if (process.platform !== 'win32') return false
  const { exitCode, output, errors } = await runPowerShell(script)
  if (exitCode !== 0 && exitCode !== 1) log().error('[Registry] PowerShell failed:', errors || output || exitCode)
  return exitCode === 0
}

function reported(success: boolean, message: string, name: string): boolean {
  if (!success) log().error(message, name)
  return success
}

import { spawnSync } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import path from 'node:path'
import { deleteRegistryValue, readRegistryText, writeRegistryText } from '../../platform/registry.ts'
import { errorText } from '../../shared/results.ts'
import { DEFAULT_VIRTUAL_DRIVE, driveLetter } from '../../shared/virtual-drive.ts'
import { appVersion } from './version.ts'

const LAUNCHER_KEY = String.raw`SOFTWARE\Tavrin\Vessarine`
const VTS_KEY = String.raw`SOFTWARE\Tavrin\VTubeStudio`
const RUN_KEY = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Run`
const RUNTIME_AUTOSTART_NAME = 'QuorelModelRuntime'

/** The current user's registry and the startup entry of the model runtime. Failures are answers, never exceptions. */
export const Registry = {
  LAUNCHER_KEY,
  VTS_KEY,
  RUN_KEY,
  RUNTIME_AUTOSTART_NAME,

  read: readRegistryText,

  write(key: string, name: string, value: string): boolean {
    return reported(writeRegistryText(key, name, value), '[Registry] 写入失败:', name)
  },

  /** True also when the value never was there. */
  remove(key: string, name: string): boolean {
    return reported(deleteRegistryValue(key, name), '[Registry] 删除失败:', name)
  },

  registerLauncher(): void {
    Registry.write(LAUNCHER_KEY, 'ExePath', process.execPath)
    Registry.write(LAUNCHER_KEY, 'Version', appVersion())
    console.log('[Registry] 已注册启动器:', process.execPath)
  },

  saveVtsPath: (vtsPath: string): boolean => Registry.write(VTS_KEY, 'Path', vtsPath),
  getVtsPath: (): string | null => Registry.read(VTS_KEY, 'Path'),

  /** Read back, since an older launcher or an upgrade with other rights can leave another value behind. */
  saveVirtualDrive(value?: string): boolean {
    const letter = driveLetter(value || DEFAULT_VIRTUAL_DRIVE)
    if (!letter || !Registry.write(VTS_KEY, 'VirtualDrive', letter)) return false
    return Registry.getVirtualDrive() === letter
  },
  getVirtualDrive: (): string | null => driveLetter(Registry.read(VTS_KEY, 'VirtualDrive') ?? ''),

  /** Removes the startup entry in every form; the backend makes it. */
  setRuntimeAutostart(_enabled: false): boolean {
    const removed = [
      Registry.remove(RUN_KEY, RUNTIME_AUTOSTART_NAME),
      Registry.unregisterRuntimeScheduledTask(),
      Registry.unregisterRuntimeStartupShortcut(),
    ]
    return removed.includes(true)
  },

  /** What starts the runtime at log-on, or null. */
  getRuntimeAutostartCommand(): string | null {
    if (Registry.hasRuntimeScheduledTask()) return `[scheduled-task] ${RUNTIME_AUTOSTART_NAME}`
    if (Registry.hasRuntimeStartupShortcut()) return `[startup-shortcut] ${runtimeStartupShortcutPath()}`
    return Registry.read(RUN_KEY, RUNTIME_AUTOSTART_NAME)
  },

  unregisterRuntimeScheduledTask: (): boolean =>
    runPowerShell(
      `Unregister-ScheduledTask -TaskName '${RUNTIME_AUTOSTART_NAME}' -Confirm:$false -ErrorAction SilentlyContinue; exit 0`,
    ) === 0,

  hasRuntimeScheduledTask: (): boolean =>
    runPowerShell(
      `if (Get-ScheduledTask -TaskName '${RUNTIME_AUTOSTART_NAME}' -ErrorAction SilentlyContinue) { exit 0 } else { exit 1 }`,
      [1],
    ) === 0,

  unregisterRuntimeStartupShortcut(): boolean {
    const shortcut = runtimeStartupShortcutPath()
    if (!shortcut) return false
    try {
      rmSync(shortcut, { force: true })
      return true
    } catch (error) {
      console.error('[Registry] remove startup shortcut failed:', errorText(error))
      return false
    }
  },

  hasRuntimeStartupShortcut(): boolean {
    const shortcut = runtimeStartupShortcutPath()
    return shortcut !== null && existsSync(shortcut)
  },
}

function runtimeStartupShortcutPath(): string | null {
  const { APPDATA } = process.env
  if (!APPDATA) return null
  const startup = ['Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup']
  return path.join(APPDATA, ...startup, `${RUNTIME_AUTOSTART_NAME}.lnk`)
}

/** Gives the exit code, or null when it did not run. Exit codes that are answers are not reported. */
function runPowerShell(script: string, answers: readonly number[] = []): number | null {
  if (process.platform !== 'win32') return null
  const items = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script]
  const run = spawnSync('powershell.exe', items, { encoding: 'utf8', windowsHide: true, timeout: 15_000 })
  if (run.error) console.error('[Registry] PowerShell exception:', run.error.message)
  else if (run.status !== 0 && !answers.includes(run.status ?? -1)) {
    console.error('[Registry] PowerShell failed:', run.stderr || run.stdout || run.status)
  }
  return run.status
}

function reported(success: boolean, message: string, name: string): boolean {
  if (!success) console.error(message, name)
  return success
}

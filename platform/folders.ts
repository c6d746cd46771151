import os from 'node:os'
import path from 'node:path'

/**
 * The user's application-data folder. `APPDATA` wins on every system, so that tests and the demo can use another
 * folder.
 */
export function applicationDataFolder(): string {
  if (process.env.APPDATA) return process.env.APPDATA
  if (process.platform === 'win32') return path.join(os.homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config')
}

/** Folder with the launcher's settings, log and browser profile. */
export function userDataFolder(): string {
  return process.env.LAUNCHER_USER_DATA || path.join(applicationDataFolder(), 'TavrinVessarine')
}

/** Folder of the backend program: model cache, recovery backups, presets, permissions. */
export function backendStateFolder(): string {
  return path.join(applicationDataFolder(), 'TavrinLauncher')
}

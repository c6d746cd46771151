import os from 'node:os'
import path from 'node:path'
import { readRegistryText } from './registry.ts'

export function desktopFolder(): string {
  return (process.platform === 'win32' && movedDesktop()) || path.join(os.homedir(), 'Desktop')
}

/**
 * Returns the desktop folder if Windows has another one, for example in OneDrive. Null when Windows can't be asked, so
 * that a crash log can be written even then.
 */
function movedDesktop(): string | null {
  try {
    return readRegistryText(String.raw`Software\Microsoft\Windows\CurrentVersion\Explorer\Shell Folders`, 'Desktop')
  } catch {
    return null
  }
}

import os from 'node:os'
import path from 'node:path'
import { readRegistryText } from './registry.ts'

/** Whose files the user sees on the desktop. */
export function desktopFolder(): string {
  return (process.platform === 'win32' && movedDesktop()) || path.join(os.homedir(), 'Desktop')
}

/** Windows may have moved it, for one into OneDrive. A crash log goes there also when Windows cannot be asked. */
function movedDesktop(): string | null {
  try {
    return readRegistryText(String.raw`Software\Microsoft\Windows\CurrentVersion\Explorer\Shell Folders`, 'Desktop')
  } catch {
    return null
  }
}

import os from 'node:os'
import path from 'node:path'
import { readRegistryText } from './registry.ts'

/** Whose files the user sees on the desktop. Windows may have moved it, for one into OneDrive. */
export function desktopFolder(): string {
  const folders = String.raw`Software\Microsoft\Windows\CurrentVersion\Explorer\Shell Folders`
  const moved = process.platform === 'win32' ? readRegistryText(folders, 'Desktop') : null
  return moved || path.join(os.homedir(), 'Desktop')
}

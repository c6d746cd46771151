import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { applicationDataFolder } from './folders.ts'
import { joinCommandLine } from './windows-processes.ts'
import { type Shortcut, writeShortcut } from './windows-shortcut.ts'

/** Where the entry of that name lies: a shortcut in the user's Startup folder. */
export function startupFile(name: string): string {
  const folder = path.join('Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup')
  return path.join(applicationDataFolder(), folder, `${name}.lnk`)
}

/** Has Windows start a program, minimised, when the user signs in. */
export function writeStartupEntry(name: string, entry: Omit<Shortcut, 'isMinimised'>): void {
  const file = startupFile(name)
  mkdirSync(path.dirname(file), { recursive: true })
  if (process.platform === 'win32') writeShortcut(file, { ...entry, isMinimised: true })
  else writeFileSync(file, `${joinCommandLine([entry.program, ...entry.items])}\n`)
}

export function removeStartupEntry(name: string): void {
  rmSync(startupFile(name), { force: true })
}

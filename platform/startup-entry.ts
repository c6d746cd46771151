import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { applicationDataFolder } from './folders.ts'

/** A program that Windows starts, minimised, when the user signs in. */
export interface StartupEntry {
  readonly program: string
  readonly items: string
  readonly folder: string
}

/** Where the entry of that name lies: a shortcut in the user's Startup folder. */
export function startupFile(name: string): string {
  const folder = path.join('Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup')
  return path.join(applicationDataFolder(), folder, `${name}.lnk`)
}

export async function writeStartupEntry(name: string, entry: StartupEntry): Promise<void> {
  const file = startupFile(name)
  mkdirSync(path.dirname(file), { recursive: true })
  if (process.platform === 'win32') (await import('./windows-shortcut.ts')).writeShortcut(file, entry)
  else writeFileSync(file, `"${entry.program}" ${entry.items}\n`)
}

export function removeStartupEntry(name: string): void {
  rmSync(startupFile(name), { force: true })
}

import path from 'node:path'
import { isSea } from 'node:sea'
import { fileURLToPath } from 'node:url'
import { startDetached } from '../../platform/processes.ts'
import type { CommandName } from '../commands/index.ts'

/** The file by which this backend program is known: itself when packed, else its entry script. */
export function ownProgram(): string {
  return isSea() ? process.execPath : fileURLToPath(new URL('../main.ts', import.meta.url))
}

/** Where the launcher keeps its programs: `<installation>/resources`, or the root of the source tree. */
export function resourcesFolder(): string {
  return path.dirname(path.dirname(ownProgram()))
}

/** How a command of this program is started. */
export function startOf(command: CommandName, ...items: readonly string[]) {
  return { program: process.execPath, items: [...(isSea() ? [] : [ownProgram()]), command, ...items] }
}

/** Starts a command of this program that goes on alone. Gives its process id. */
export function startOwnCommand(command: CommandName, ...items: readonly string[]): Promise<number> {
  const start = startOf(command, ...items)
  return startDetached(start.program, start.items, { folder: resourcesFolder(), hasWindow: false })
}

/** Inside `resources`: the program that holds a drive up. By its file the installer knows that models are live. */
export const driveProgramPlace = path.join('vfs', 'DokanVFS', 'bin', 'publish_new', 'DokanVFS.exe')

/** Starts the process that holds a drive up; it goes on alone. Gives its process id. */
export function startDriveProgram(...items: readonly string[]): Promise<number> {
  if (!isSea()) return startOwnCommand('runtime-drive', ...items)
  const folder = resourcesFolder()
  return startDetached(path.join(folder, driveProgramPlace), items, { folder, hasWindow: false })
}

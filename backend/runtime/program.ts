import path from 'node:path'
import { isSea } from 'node:sea'
import { fileURLToPath } from 'node:url'
import { startDetached } from '../../platform/processes.ts'
import type { CommandName } from '../commands/index.ts'

/** Returns the file that identifies this backend: the program when packaged, otherwise its entry script. */
export function ownProgram(): string {
  return isSea() ? process.execPath : fileURLToPath(new URL('../main.ts', import.meta.url))
}

/** Returns the folder of the launcher's programs: `<installation>/resources`, or the root of the source tree. */
export function resourcesFolder(): string {
  return path.dirname(path.dirname(ownProgram()))
}

/** Returns the program and arguments that start a backend command. */
export function startParametersOf(command: CommandName, ...items: readonly string[]) {
  return { program: process.execPath, items: [...(isSea() ? [] : [ownProgram()]), command, ...items] }
}

/** Starts a backend command in a process that outlives this one. Returns its process id. */
export function startOwnCommand(command: CommandName, ...items: readonly string[]): Promise<number> {
  const start = startParametersOf(command, ...items)
  return startDetached(start.program, start.items, { folder: resourcesFolder(), hasWindow: false })
}

/** Path of the virtual drive's program inside `resources`. The installer recognises a running drive by this path. */
export const driveProgramPath = path.join('vfs', 'DokanVFS', 'bin', 'publish_new', 'DokanVFS.exe')

/** Starts the virtual drive's process, which outlives this one. Returns its process id. */
export function startDriveProgram(...items: readonly string[]): Promise<number> {
  if (!isSea()) return startOwnCommand('runtime-drive', ...items)
  const folder = resourcesFolder()
  return startDetached(path.join(folder, driveProgramPath), items, { folder, hasWindow: false })
}

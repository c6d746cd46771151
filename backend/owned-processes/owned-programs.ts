import path from 'node:path'
import { driveProgramPath } from '../runtime/program.ts'

/** Kinds of programs, in the order in which they are ended. */
export const allKinds = ['vts', 'backend', 'vfs', 'launcher'] as const
export type Kind = (typeof allKinds)[number]

/** Installations whose programs are looked for. One folder can have several names. */
export interface Ownership {
  readonly kinds: readonly Kind[]
  readonly installFolders: readonly string[]
  readonly vtsFolders: readonly string[]
  readonly launcherName: string
}

/** Returns the kinds named in a text such as "backend, vfs". Ignores other words. */
export function kindsIn(text: string): Kind[] {
  const wanted = text.split(',').map(word => word.trim().toLowerCase())
  return allKinds.filter(kind => wanted.includes(kind))
}

/** Returns the program files to look for, by full path: audio software has a `backend.exe`, too. */
export function ownedPrograms(ownership: Ownership): ReadonlyMap<string, Kind> {
  const { kinds, installFolders, vtsFolders, launcherName } = ownership
  const programs: Readonly<Record<Kind, readonly string[]>> = {
    vts: vtsFolders.map(folder => path.join(folder, 'VTube Studio.exe')),
    backend: installFolders.map(folder => path.join(folder, 'resources', 'backend', 'backend.exe')),
    vfs: installFolders.flatMap(folder => drivePrograms.map(file => path.join(folder, 'resources', file))),
    launcher: installFolders.flatMap(folder => launchers(launcherName).map(name => path.join(folder, name))),
  }
  return new Map(kinds.flatMap(kind => programs[kind].map(file => [keyOf(file), kind])))
}

/** Returns a program's path as a key, since Windows ignores letter case. */
export function keyOf(program: string): string {
  return path.resolve(program).toLowerCase()
}

/**
 * Returns possible file names of the launcher. Takes only the last part of `name`, so that it can't lead out of the
 * folder.
 */
function launchers(name: string): string[] {
  const known = ['Tavrin启动器.exe', 'Quorel Launcher.exe', 'launcher-x64.exe', 'Vessarine.exe', 'launcher.exe']
  return [path.win32.basename(name.trim()), ...known].filter(file => file !== '')
}

/** Paths of the virtual drive's program in this version and in earlier ones. */
const drivePrograms = [
  driveProgramPath,
  ...['publish', 'Release/net8.0/win-x64', 'Release/net8.0', 'Debug/net8.0'].map(folder =>
    path.join('vfs', 'DokanVFS', 'bin', folder, 'DokanVFS.exe'),
  ),
]

import path from 'node:path'
import { driveProgramPlace } from '../runtime/program.ts'

/** In the order in which one call ends them. */
export const allKinds = ['vts', 'backend', 'vfs', 'launcher'] as const
export type Kind = (typeof allKinds)[number]

/** Whose programs are looked for. One folder can have several names. */
export interface Ownership {
  readonly kinds: readonly Kind[]
  readonly installFolders: readonly string[]
  readonly vtsFolders: readonly string[]
  readonly launcherName: string
}

/** The kinds in a text such as "backend, vfs"; other words select nothing. */
export function kindsIn(text: string): Kind[] {
  const wanted = text.split(',').map(word => word.trim().toLowerCase())
  return allKinds.filter(kind => wanted.includes(kind))
}

/** Program files by full path. Nothing else is ever touched: audio software has a `backend.exe` too. */
export function ownedPrograms(ownership: Ownership): ReadonlyMap<string, Kind> {
  const { kinds, installFolders, vtsFolders, launcherName } = ownership
  const places: Readonly<Record<Kind, readonly string[]>> = {
    vts: vtsFolders.map(folder => path.join(folder, 'VTube Studio.exe')),
    backend: installFolders.map(folder => path.join(folder, 'resources', 'backend', 'backend.exe')),
    vfs: installFolders.flatMap(folder => drivePrograms.map(place => path.join(folder, 'resources', place))),
    launcher: installFolders.flatMap(folder => launchers(launcherName).map(name => path.join(folder, name))),
  }
  return new Map(kinds.flatMap(kind => places[kind].map(place => [keyOf(place), kind])))
}

/** Windows takes letter case for nothing. */
export function keyOf(program: string): string {
  return path.resolve(program).toLowerCase()
}

/** Only the last part of the name counts, so that it cannot lead out of the folder. */
function launchers(name: string): string[] {
  const known = ['Tavrin启动器.exe', 'Quorel Launcher.exe', 'launcher-x64.exe', 'Vessarine.exe', 'launcher.exe']
  return [path.win32.basename(name.trim()), ...known].filter(file => file !== '')
}

/** Where the drive's program lies and where earlier launchers had it. */
const drivePrograms = [
  driveProgramPlace,
  ...['publish', 'Release/net8.0/win-x64', 'Release/net8.0', 'Debug/net8.0'].map(folder =>
    path.join('vfs', 'DokanVFS', 'bin', folder, 'DokanVFS.exe'),
  ),
]

import path from 'node:path'
import { statIfThere } from '../../platform/file-lookup.ts'
import { isInside } from '../../platform/files.ts'
import { removeEarlierEntries, removeStartupEntry, writeStartupEntry } from '../../platform/startup-entry.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { changeStateFile, readStateFile, writeStateFile } from '../state-file.ts'
import { ownProgram, resourcesFolder, startParametersOf } from './program.ts'

const entryName = 'QuorelModelRuntime'
const stateFile = 'runtime-autostart.json'

/**
 * Settings for the start at sign-in. Kept in a file, since Windows limits the length of the autostart entry and shows
 * it to the user.
 */
export interface Autostart {
  readonly vtsFolder: string
  readonly letter: string
  readonly plainTextures: boolean
  /** Backend program of the installation that owns the autostart entry. */
  readonly program: string
  /** Time of the last stop of the runtime, in milliseconds since 1970. */
  readonly stoppedAt?: number
}

export async function registerAutostart(settings: Omit<Autostart, 'program' | 'stoppedAt'>): Promise<void> {
  await writeStateFile(stateFile, { ...settings, program: ownProgram() } satisfies Autostart)
  writeStartupEntry(entryName, { ...startParametersOf('runtime-autostart'), folder: resourcesFolder() })
}

export async function unregisterAutostart(): Promise<void> {
  removeStartupEntry(entryName)
  await writeStateFile(stateFile, {})
}

export async function readAutostart(): Promise<Autostart | null> {
  const stored = await readStateFile(stateFile)
  if (!isRecord(stored) || textOf(stored.vtsFolder) === '') return null
  return stored as unknown as Autostart
}

/** Keeps starts of the runtime that are still under way from undoing a stop: see `isStartWanted`. */
export async function rememberStop(): Promise<void> {
  if (await readAutostart()) {
    await changeStateFile(stateFile, stored => (isRecord(stored) ? { ...stored, stoppedAt: Date.now() } : stored))
  }
}

/** False when the runtime was stopped, or its settings changed, after this process has started. */
export async function isStartWanted({ vtsFolder, letter }: Autostart): Promise<boolean> {
  const settings = await readAutostart()
  if (settings?.vtsFolder !== vtsFolder || settings.letter !== letter) return false
  const { stoppedAt = 0 } = settings
  // A time in the future comes from a wrong clock
  return stoppedAt < performance.timeOrigin || stoppedAt > Date.now()
}

/** Removes autostart entries of earlier versions when the launcher is uninstalled. */
export async function unregisterEarlierAutostarts(ownerRoot: string): Promise<void> {
  await removeEarlierEntries(entryName, program => belongsToInstallation(program, ownerRoot))
}

/**
 * True when the program belongs to the installation in `ownerRoot`, so that its uninstaller may remove the program's
 * autostart entry and runtime. Also true when the program no longer exists: its installation was moved.
 */
export async function belongsToInstallation(program: string, ownerRoot: string): Promise<boolean> {
  return ownerRoot === '' || isInside(ownerRoot, program) || isGone(program)
}

/** True when the file was deleted. False while its disk isn't connected, since no folder above it exists then. */
async function isGone(file: string): Promise<boolean> {
  if (await statIfThere(file)) return false
  const folder = path.dirname(file)
  return folder !== file && ((await statIfThere(folder)) !== null || isGone(folder))
}

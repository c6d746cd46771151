import { isInside } from '../../platform/files.ts'
import { removeStartupEntry, writeStartupEntry } from '../../platform/startup-entry.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { ownProgram, resourcesFolder, startOf } from './program.ts'

const entryName = 'QuorelModelRuntime'
const stateFile = 'runtime-autostart.json'

/** What the runtime needs when Windows starts it. Kept apart from the entry, whose text has a limit and is shown. */
export interface Autostart {
  readonly vtsFolder: string
  readonly letter: string
  readonly plainTextures: boolean
  /** The installation's backend program, by which its entry is told from another one's. */
  readonly program: string
}

export async function registerAutostart(settings: Omit<Autostart, 'program'>): Promise<void> {
  await writeStateFile(stateFile, { ...settings, program: ownProgram() } satisfies Autostart)
  writeStartupEntry(entryName, { ...startOf('runtime-autostart'), folder: resourcesFolder() })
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

/** An uninstaller names its own installation; entry and runtime of another one are not its business. */
export function belongsTo(program: string, ownerRoot: string): boolean {
  return ownerRoot === '' || isInside(ownerRoot, program)
}

import { randomBytes } from 'node:crypto'
import { rmSync } from 'node:fs'
import path from 'node:path'
import { namesIn, realpathIfReadable } from '../../platform/file-lookup.ts'
import { isSamePath, renameWithRetry } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { type ReadResult, readEach } from '../../platform/read-each.ts'
import { isRecord } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { isServed, runtimeLock, withLock } from './runtime-lock.ts'

/** Describes the runtime on one drive letter. Written before the first change, and deleted after the last. */
export interface RuntimeRecord {
  readonly vtsFolder: string
  readonly letter: string
  /** `drive`: links into the drive. `slow`: real copies in VTube Studio's folder, for machines where the drive fails. */
  readonly mode: 'drive' | 'slow'
  /** Id of this run. Names the folder of the unpacked models, and is stored with the changes that the runtime saves. */
  readonly session: string
  /**
   * Stored with the changes in place of `session` once VTube Studio was closed for a while, which the runtime of Light
   * Mode outlives.
   */
  readonly vtsSession?: string
  /** Path of the backend program that serves the runtime. */
  readonly program: string
  readonly plainTextures: boolean
  /** True when Windows started the runtime. It then stays when VTube Studio closes. */
  readonly resident: boolean
  /** Time of the last preparation, in milliseconds since 1970. */
  readonly preparedAt: number
  /** True when Windows has surely written all files to the disk, so that a power cut doesn't leave them empty. */
  readonly isOnDisk: boolean
  readonly models: readonly UnpackedModel[]
  /** Stamps of damaged model files, by name. */
  readonly damaged: Readonly<Record<string, string>>
  /** Names of models whose new version waits until they have left the stage. */
  readonly waiting?: readonly string[]
}

/** One encrypted model as VTube Studio sees it. */
export interface UnpackedModel {
  /** Name of the model file without extension. */
  readonly name: string
  /** Name of its folder in VTube Studio's model folder. */
  readonly folder: string
  /** Stamp of the model file when it was unpacked. Empty until the model is completely unpacked. */
  readonly stamp: string
}

/** Marks a model as incomplete, so that what is left of it is never saved as the user's changes. */
export function withoutStamp(model: UnpackedModel): UnpackedModel {
  return { ...model, stamp: '' }
}

/**
 * Returns the runtime on a drive letter, or null. When a VTube Studio folder is given, the runtime must belong to it.
 */
export async function findRuntime(letter: string, vtsFolder = ''): Promise<RuntimeRecord | null> {
  const record = await readStateFile(recordName(letter))
  if (!isRecord(record) || !Array.isArray(record.models)) return null
  const runtime = { ...(record as unknown as RuntimeRecord), letter }
  return vtsFolder === '' || (await belongsToVts(runtime, vtsFolder)) ? runtime : null
}

/** Returns the runtimes on all drive letters, except unused ones whose records can't be read. */
export async function allRuntimes(): Promise<readonly RuntimeRecord[]> {
  return (await readRuntimes()).found
}

/**
 * Reads the records of the runtimes on all drive letters. Throws when one can't be read that a process serves, since a
 * model may be in use.
 */
export async function readRuntimes(): Promise<ReadResult<string, RuntimeRecord>> {
  const letters = (await namesIn(runtimesFolder())).filter(letter => /^[A-Z]$/.test(letter))
  const { found, refused } = await readEach(letters, letter => findRuntime(letter))
  for (const { element: letter, error } of refused) if (await isServed(letter)) throw error
  return { found: found.filter(runtime => runtime !== null), refused }
}

/** Returns the runtimes of a VTube Studio folder. */
export async function runtimesOf(vtsFolder: string): Promise<RuntimeRecord[]> {
  const runtimes = await allRuntimes()
  const areWanted = await Promise.all(runtimes.map(runtime => belongsToVts(runtime, vtsFolder)))
  return runtimes.filter((_, index) => areWanted[index])
}

/** True for a runtime of this VTube Studio folder. The folder can have several paths, such as one through a link. */
export async function belongsToVts(runtime: RuntimeRecord, vtsFolder: string): Promise<boolean> {
  if (isSamePath(runtime.vtsFolder, vtsFolder)) return true
  return isSamePath(await realpathIfReadable(runtime.vtsFolder), await realpathIfReadable(vtsFolder))
}

/** Returns the names of the model folders in VTube Studio that the runtime has created. */
export async function projectedFolders(vtsFolder: string): Promise<ReadonlySet<string>> {
  const runtimes = await runtimesOf(vtsFolder)
  return new Set(runtimes.flatMap(({ models }) => models.map(({ folder }) => folder)))
}

/** Calls `use` with the runtime, if there is one, while no other process can change it. */
export function withRuntime(
  letter: string,
  vtsFolder: string,
  use: (runtime: RuntimeRecord) => Promise<unknown>,
): Promise<void> {
  return withLock(runtimeLock, async () => {
    const runtime = await findRuntime(letter, vtsFolder)
    if (runtime) await use(runtime)
  })
}

export function newSession(): string {
  return randomBytes(6).toString('hex')
}

export async function saveRuntime(runtime: RuntimeRecord): Promise<void> {
  await writeStateFile(recordName(runtime.letter), runtime)
}

/**
 * Deletes a runtime's record. This is the last step of a release: if a stop is killed before, the next one continues
 * it.
 */
export async function forgetRuntime(letter: string): Promise<void> {
  await writeStateFile(recordName(letter), null)
  removeFolder(runtimeFolder(letter))
}

/**
 * Moves the record of a runtime that can't be released now to an unused letter. The runtime is in slow mode, so it
 * needs no drive.
 */
export async function moveToUnusedLetter(letter: string): Promise<void> {
  const usedLetters = await namesIn(runtimesFolder())
  const free = [...'ZYXWVUTSRQPONMLKJIHGFEDCBA'].find(other => !usedLetters.includes(other))
  if (free) await renameWithRetry(runtimeFolder(letter), runtimeFolder(free))
}

/** Folder for all files of the runtime on a drive letter. */
export function runtimeFolder(letter: string): string {
  return path.join(runtimesFolder(), letter)
}

function runtimesFolder(): string {
  return path.join(backendStateFolder(), 'runtime')
}

/** Folder that the virtual drive shows. */
export function driveFolder({ letter, session }: Pick<RuntimeRecord, 'letter' | 'session'>): string {
  return path.join(runtimeFolder(letter), session)
}

/** Deletes a folder, except files that a program has open. The next release on the same letter deletes them. */
export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  } catch {
    // Files in use are deleted at the next release
  }
}

function recordName(letter: string): string {
  return path.join('runtime', letter, 'runtime.json')
}

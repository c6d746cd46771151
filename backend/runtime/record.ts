import { randomBytes } from 'node:crypto'
import { rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isSamePath } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { isRecord } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { runtimeClaim, withClaim } from './claim.ts'

/** What is known of the runtime on one drive letter. It exists from the first change to the end of the last. */
export interface RuntimeRecord {
  readonly vtsFolder: string
  readonly letter: string
  /** `drive`: links into the drive. `slow`: real copies in VTube Studio's folder, for machines where the drive fails. */
  readonly mode: 'drive' | 'slow'
  /** Names the folder of the live models and marks what the runtime saves; new at each start. */
  readonly session: string
  /** The backend program that serves it. */
  readonly program: string
  readonly plainTextures: boolean
  /** Stays when VTube Studio is closed, because Windows started it. */
  readonly resident: boolean
  /** When it was last asked for, in milliseconds since 1970. */
  readonly preparedAt: number
  /** All of its files have been there for a while, so that a power cut would not leave them blank. */
  readonly isOnDisk: boolean
  readonly models: readonly LiveModel[]
  /** Model files that could not be decrypted, with the stamp that they had then. */
  readonly damaged: Readonly<Record<string, string>>
}

/** One encrypted model as VTube Studio sees it. */
export interface LiveModel {
  /** Stem of the model file. */
  readonly name: string
  /** Its folder among VTube Studio's models. */
  readonly folder: string
  /** Of the model file it was made from. */
  readonly stamp: string
}

/** The runtime on the letter, if it is the one of this VTube Studio folder; an empty folder fits any. */
export async function findRuntime(letter: string, vtsFolder = ''): Promise<RuntimeRecord | null> {
  const record = await readStateFile(recordName(letter))
  if (!isRecord(record) || !Array.isArray(record.models)) return null
  const runtime = record as unknown as RuntimeRecord
  return vtsFolder === '' || isSamePath(vtsFolder, runtime.vtsFolder) ? runtime : null
}

export async function allRuntimes(): Promise<RuntimeRecord[]> {
  const letters = await readdir(path.join(backendStateFolder(), 'runtime')).catch(() => [])
  const found = await Promise.all(letters.filter(letter => /^[A-Z]$/.test(letter)).map(letter => findRuntime(letter)))
  return found.filter(runtime => runtime !== null)
}

/** Model folders in VTube Studio that are the runtime's, not the user's. */
export async function projectedFolders(vtsFolder: string): Promise<ReadonlySet<string>> {
  const runtimes = (await allRuntimes()).filter(runtime => isSamePath(runtime.vtsFolder, vtsFolder))
  return new Set(runtimes.flatMap(({ models }) => models.map(({ folder }) => folder)))
}

/** Acts on the runtime, if there is one, while no other command changes it. */
export function withRuntime(
  letter: string,
  vtsFolder: string,
  act: (runtime: RuntimeRecord) => Promise<unknown>,
): Promise<void> {
  return withClaim(runtimeClaim, async () => {
    const runtime = await findRuntime(letter, vtsFolder)
    if (runtime) await act(runtime)
  })
}

export function newSession(): string {
  return randomBytes(6).toString('hex')
}

export async function saveRuntime(runtime: RuntimeRecord): Promise<void> {
  await writeStateFile(recordName(runtime.letter), runtime)
}

/** The last step of a release: as long as the record is there, the next stop goes on where this one was ended. */
export async function forgetRuntime(letter: string): Promise<void> {
  await rm(path.join(backendStateFolder(), recordName(letter)), { force: true })
  removeFolder(runtimeFolder(letter))
}

/** Everything that the runtime on a letter keeps while it lives. */
export function runtimeFolder(letter: string): string {
  return path.join(backendStateFolder(), 'runtime', letter)
}

/** What lies behind the letter. */
export function driveFolder({ letter, session }: Pick<RuntimeRecord, 'letter' | 'session'>): string {
  return path.join(runtimeFolder(letter), session)
}

/** What somebody still holds open stays until the next runtime on the letter is released. */
export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  } catch {
    // it stays
  }
}

function recordName(letter: string): string {
  return path.join('runtime', letter, 'runtime.json')
}

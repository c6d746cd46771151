import path from 'node:path'
import { isSea } from 'node:sea'
import * as v from 'valibot'
import { availableBytes } from '../../platform/disk-space.ts'
import { isDeleted, namesOnConnectedDisk, statIfThere } from '../../platform/file-lookup.ts'
import { isInside } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { listOf, text } from '../../shared/outside-records.ts'
import { resourcesFolder } from '../runtime/program.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'

export interface StoragePlace {
  readonly storageRoot: string
  /** Free bytes on the disk of the store. */
  readonly availableBytes: number
  /** True if the store is in the folder of a development build, which can be deleted at any time. */
  readonly developmentBuildPath: boolean
  /** True if the disk of the store is disconnected or can't be read. */
  readonly isDisconnected: boolean
  /** Earlier store folders whose disks are disconnected. Their packages are moved later. */
  readonly unmoved: readonly string[]
}

const stateFile = 'live-preset-store.json'

const savedLocation = v.object({
  storageRoot: text,
  /** Earlier store folders that may still hold packages. They are deleted later. */
  earlier: listOf(v.string()),
  /** Earlier store folders with packages that are still to be moved, because they couldn't be read. */
  unmoved: listOf(v.string()),
})
type SavedLocation = v.InferOutput<typeof savedLocation>

/** Returns the folder of the package store, even while its drive is disconnected. */
export async function storeFolder(): Promise<string> {
  const { storageRoot } = await readLocation()
  return path.isAbsolute(storageRoot) ? storageRoot : defaultFolder()
}

/**
 * Returns true while the disk of the folder is disconnected or locked, and false if the user has deleted the folder.
 */
export async function isOutOfReach(folder: string): Promise<boolean> {
  try {
    if (folder !== defaultFolder()) return (await statIfThere(folder)) === null && !(await isDeleted(folder))
    // For a new user the folder above is missing, too. An earlier one may have replaced it by a link to another disk
    await namesOnConnectedDisk(folder)
    return false
  } catch {
    return true
  }
}

export async function earlierStoreFolders(): Promise<Pick<SavedLocation, 'earlier' | 'unmoved'>> {
  return readLocation()
}

/**
 * Saves the new store folder, and keeps the earlier one on record until it is empty. `isMoved` is false if some packages
 * of the earlier one are still to be moved.
 */
export async function saveStoreFolder(storageRoot: string, isMoved: boolean): Promise<void> {
  const { earlier, unmoved } = await readLocation()
  const before = await storeFolder()
  await saveLocation({
    storageRoot,
    earlier: isMoved ? [...earlier, before] : earlier,
    unmoved: isMoved ? unmoved : [...unmoved, before],
  })
}

/** Records that all packages of an earlier store folder have been moved, so that the folder can be cleared. */
export async function markAsMoved(folder: string): Promise<void> {
  const { storageRoot, earlier, unmoved } = await readLocation()
  await saveLocation({ storageRoot, earlier: [...earlier, folder], unmoved: unmoved.filter(other => other !== folder) })
}

/** Removes an earlier store folder from the record, once none of our packages is left in it. */
export async function forgetStoreFolder(folder: string): Promise<void> {
  const { storageRoot, earlier, unmoved } = await readLocation()
  await saveLocation({ storageRoot, earlier: earlier.filter(other => other !== folder), unmoved })
}

async function saveLocation({ storageRoot, earlier, unmoved }: SavedLocation): Promise<void> {
  const others = (folders: readonly string[]) => [...new Set(folders)].filter(folder => folder !== storageRoot)
  await writeStateFile(stateFile, { storageRoot, earlier: others(earlier), unmoved: others(unmoved) })
}

async function readLocation(): Promise<SavedLocation> {
  const { success, output } = v.safeParse(savedLocation, await readStateFile(stateFile))
  return success ? output : { storageRoot: '', earlier: [], unmoved: [] }
}

function defaultFolder(): string {
  return path.join(backendStateFolder(), 'TavrinLivePresets')
}

export async function describeStorage(): Promise<StoragePlace> {
  const storageRoot = await storeFolder()
  const { unmoved } = await readLocation()
  const areDisconnected = await Promise.all(unmoved.map(isOutOfReach))
  return {
    storageRoot,
    availableBytes: await availableBytes(storageRoot),
    developmentBuildPath: isInDevelopmentBuild(storageRoot),
    isDisconnected: await isOutOfReach(storageRoot),
    unmoved: unmoved.filter((_, index) => areDisconnected[index]),
  }
}

function isInDevelopmentBuild(folder: string): boolean {
  return /unpacked[\\/]/i.test(folder) || (!isSea() && isInside(resourcesFolder(), folder))
}

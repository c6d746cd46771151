import path from 'node:path'
import { isSea } from 'node:sea'
import * as v from 'valibot'
import { availableBytes } from '../../platform/disk-space.ts'
import { isInside } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { listOf, text } from '../../shared/outside-records.ts'
import { resourcesFolder } from '../runtime/program.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'

export interface StoragePlace {
  readonly storageRoot: string
  /** Free on the disk of the store. */
  readonly availableBytes: number
  /** The store lies in the folder of a build that its developer may delete at any time. */
  readonly developmentBuildPath: boolean
}

const stateFile = 'live-preset-store.json'

const savedPlace = v.object({ storageRoot: text, earlier: listOf(v.string()) })

/** Where the packages lie. A drive that is just not there is no reason to begin anew elsewhere. */
export async function storeFolder(): Promise<string> {
  const { storageRoot } = await readPlace()
  return path.isAbsolute(storageRoot) ? storageRoot : defaultFolder()
}

/** Folders that a move has left, but could not empty. */
export async function earlierStoreFolders(): Promise<readonly string[]> {
  return (await readPlace()).earlier
}

/** `emptied` is an earlier folder in which nothing of ours is left. */
export async function rememberStoreFolder(storageRoot: string, emptied = ''): Promise<void> {
  const { earlier } = await readPlace()
  const left = [...earlier, await storeFolder()].filter(folder => ![storageRoot, emptied].includes(folder))
  await writeStateFile(stateFile, { storageRoot, earlier: [...new Set(left)] })
}

async function readPlace(): Promise<v.InferOutput<typeof savedPlace>> {
  const { success, output } = v.safeParse(savedPlace, await readStateFile(stateFile))
  return success ? output : { storageRoot: '', earlier: [] }
}

function defaultFolder(): string {
  return path.join(backendStateFolder(), 'TavrinLivePresets')
}

export async function describeStorage(): Promise<StoragePlace> {
  const storageRoot = await storeFolder()
  return {
    storageRoot,
    availableBytes: await availableBytes(storageRoot),
    developmentBuildPath: isInDevelopmentBuild(storageRoot),
  }
}

function isInDevelopmentBuild(folder: string): boolean {
  return /unpacked[\\/]/i.test(folder) || (!isSea() && isInside(resourcesFolder(), folder))
}

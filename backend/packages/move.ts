import { cp } from 'node:fs/promises'
import path from 'node:path'
import { isMissing } from '../../platform/file-lookup.ts'
import { isInside, isSamePath } from '../../platform/files.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { type DigestedFile, digestOfAll } from '../content-digest.ts'
import { ActionFailure, reasonTextOf, type Text } from '../failures.ts'
import { warnUser } from '../notices.ts'
import { withUnfinished } from '../unfinished.ts'
import { contentsOf } from './contents.ts'
import { damagedPackage, requireStoreSpace } from './install.ts'
import {
  earlierStoreFolders,
  forgetStoreFolder,
  isOutOfReach,
  markAsMoved,
  saveStoreFolder,
  storeFolder,
} from './location.ts'
import {
  type ChangingStore,
  changeStore,
  folderOf,
  openForChange,
  type PackageStore,
  type StoredPackage,
  withStoreLock,
} from './store.ts'

/**
 * Moves all packages to another folder. Copies and compares them first, then changes the store's folder, and deletes
 * the old files last. Packages that are already in the new folder are kept. What can't be read now is moved later, such
 * as when the old folder's disk is connected again.
 */
export async function moveStore(storageRoot: string): Promise<void> {
  if (!path.isAbsolute(storageRoot)) throw unusableFolder()
  if (await isOutOfReach(await storeFolder())) await withStoreLock(() => saveStoreFolder(storageRoot, false))
  else {
    await changeStore(async from => {
      if (isSamePath(from.root, storageRoot)) return
      if (from.packages.some(stored => isInside(folderOf(from, stored), storageRoot))) throw unusableFolder()
      const refused = await copyAll(from, await openForChange(storageRoot))
      await saveStoreFolder(storageRoot, refused.length === 0)
      for (const { element, error } of refused) warnOfRefused(element, from.root, reasonTextOf(error))
    })
  }
  await clearEarlierStores()
}

function warnOfRefused({ title, packageId }: StoredPackage, folder: string, { zh, en, ja }: Text): void {
  const name = title || packageId
  warnUser({
    zh: `直播预设包“${name}”仍在 ${folder}，能够读取后会自动移过来。${zh}`,
    en: `The live-preset package “${name}” is still in ${folder}, and comes along once it can be read. ${en}`,
    ja: `ライブプリセットパッケージ「${name}」はまだ ${folder} にあり、読み取れるようになると移動します。${ja}`,
  })
}

/**
 * Moves packages from earlier folders whose disks are connected again, and deletes what earlier moves have left.
 * Failures are tried again the next time.
 */
export async function clearEarlierStores(): Promise<void> {
  await changeWithEach((await earlierStoreFolders()).unmoved, movePackages)
  await changeWithEach((await earlierStoreFolders()).earlier, removeRemainingPackages)
}

async function changeWithEach(
  folders: readonly string[],
  act: (root: string, current: ChangingStore) => Promise<void>,
): Promise<void> {
  for (const root of folders) {
    if (await isOutOfReach(root)) continue
    // Ignore a full or disconnected disk: the next call tries again
    await changeStore(current => act(root, current)).catch(() => {})
  }
}

async function removeRemainingPackages(root: string, current: ChangingStore): Promise<void> {
  if (isSamePath(current.root, root)) return
  const remaining = await openForChange(root)
  for (const stored of remaining.packages) await remaining.remove(stored).catch(() => {})
  await remaining.removeWhenEmpty()
  if (remaining.packages.length === 0) await forgetStoreFolder(root)
}

/**
 * Moves the packages of an earlier folder into the store. Keeps a package that was installed there in the meantime,
 * since it is newer.
 */
async function movePackages(root: string, to: ChangingStore): Promise<void> {
  const from = await openForChange(root)
  const isThere = ({ packageId }: StoredPackage) => to.find(packageId) !== undefined
  const refused = await copyAll({ root, packages: from.packages.filter(stored => !isThere(stored)) }, to)
  if (refused.length === 0) return markAsMoved(root)
  // Otherwise a package that the user deletes from the store would come back from here
  for (const stored of from.packages.filter(isThere)) await from.remove(stored).catch(() => {})
}

/** Copies all packages that can be read, and returns the others. Copies nothing if one of the copies fails. */
async function copyAll(from: PackageStore, to: ChangingStore): Promise<ReadResult<StoredPackage, unknown>['refused']> {
  const read = await readEach(from.packages, async stored => ({ stored, files: await filesOf(from, stored) }))
  const readable = (await isOutOfReach(from.root)) ? requireAll(read) : read.found
  await requireStoreSpace(
    to.root,
    readable.flatMap(({ files }) => files).reduce((total, { size }) => total + size, 0),
  )
  const before = to.packages
  try {
    for (const { stored, files } of readable) {
      const copy = to.newFolder()
      if (files.length === 0) continue
      await withUnfinished(copy, async () => {
        await cp(folderOf(from, stored), copy, { recursive: true })
        if (digestOfAll(await contentsOf(copy)) !== digestOfAll(files)) throw damagedPackage()
        await to.put(copy, stored)
      })
    }
  } catch (error) {
    for (const stored of to.packages) if (!before.includes(stored)) await to.remove(stored)
    await to.removeWhenEmpty()
    throw error
  }
  return read.refused
}

/** Returns the files of a package, or none if the user has deleted its folder. */
async function filesOf(store: PackageStore, stored: StoredPackage): Promise<readonly DigestedFile[]> {
  try {
    return await contentsOf(folderOf(store, stored))
  } catch (error) {
    if (isMissing(error) && !(await isOutOfReach(store.root))) return []
    throw error
  }
}

function unusableFolder(): ActionFailure {
  return new ActionFailure({
    zh: '该文件夹不能存放直播预设',
    en: 'This folder cannot hold the live presets',
    ja: 'このフォルダーにはライブプリセットを保存できません',
  })
}

import { cp } from 'node:fs/promises'
import path from 'node:path'
import { isInside, isSamePath } from '../../platform/files.ts'
import { type DigestedFile, digestOfAll } from '../content-digest.ts'
import { withUnfinished } from '../unfinished.ts'
import { ActionFailure } from '../vts/errors.ts'
import { contentsOf } from './contents.ts'
import { damagedPackage, requireRoom } from './install.ts'
import { earlierStoreFolders, rememberStoreFolder } from './location.ts'
import { type ChangingStore, changeStore, folderOf, openForChange, type StoredPackage } from './store.ts'

/**
 * Takes all packages to another folder. They are copied and compared first; only when all are there does the store
 * change its place, and only then do the old copies go. Packages of another store in the new folder stay known.
 */
export async function moveStore(storageRoot: string): Promise<void> {
  if (!path.isAbsolute(storageRoot)) throw unusable()
  await changeStore(async from => {
    if (isSamePath(from.root, storageRoot)) return
    if (from.packages.some(stored => isInside(folderOf(from, stored), storageRoot))) throw unusable()
    const to = await openForChange(storageRoot)
    let required = 0
    for (const stored of from.packages) for (const { size } of await filesOf(from, stored)) required += size
    await requireRoom(storageRoot, required)
    await copyAll(from, to)
    await rememberStoreFolder(storageRoot)
  })
  await removeEarlierStores()
}

/** Removes what a move has left behind. A file that is in use goes the next time. */
export async function removeEarlierStores(): Promise<void> {
  for (const root of await earlierStoreFolders()) {
    await changeStore(async current => {
      if (isSamePath(current.root, root)) return
      const earlier = await openForChange(root)
      for (const stored of earlier.packages) await earlier.remove(stored).catch(() => {})
      await earlier.removeWhenEmpty()
      if (earlier.packages.length === 0) await rememberStoreFolder(current.root, root)
    })
  }
}

async function copyAll(from: ChangingStore, to: ChangingStore): Promise<void> {
  const before = to.packages
  try {
    for (const stored of from.packages) {
      const copy = to.newFolder()
      const files = await filesOf(from, stored)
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
}

/** None for a package whose folder somebody has deleted. */
function filesOf(store: ChangingStore, stored: StoredPackage): Promise<readonly DigestedFile[]> {
  return contentsOf(folderOf(store, stored)).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
}

function unusable(): ActionFailure {
  return new ActionFailure({
    zh: '该文件夹不能存放直播预设',
    en: 'This folder cannot hold the live presets',
    ja: 'このフォルダーにはライブプリセットを保存できません',
  })
}

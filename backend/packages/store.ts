import { randomBytes } from 'node:crypto'
import { rmdir } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { namesIn, readIfThere, statIfThere } from '../../platform/file-lookup.ts'
import { isPlainFileName, removeWithRetry, renameWithRetry } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { listOf, text } from '../../shared/outside-records.ts'
import { errorText } from '../../shared/results.ts'
import { ActionFailure } from '../failures.ts'
import { writeLog } from '../output.ts'
import { withLock } from '../runtime/runtime-lock.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { isOutOfReach, storeFolder } from './location.ts'
import { type PackageManifest, parseManifest } from './manifest.ts'

/**
 * The store of live-preset packages: one folder for each package, and an index. Folders that the index doesn't name are
 * never changed.
 */

const folderName = v.pipe(v.string(), v.check(isPlainFileName))

const storedPackage = v.object({
  packageId: v.string(),
  version: text,
  title: text,
  folder: folderName,
  /** Digest of the archive from which the package was installed. */
  sha256: text,
  /** Digest from the catalogue. Empty for a package that the user has imported. */
  remoteSha256: text,
  origin: v.picklist(['download', 'import']),
  /** Editions of the launcher whose catalogues have the package. All editions share the store. */
  editions: listOf(v.string()),
})

const storeIndex = v.object({
  schema: v.literal('live_preset_store'),
  packages: listOf(storedPackage),
  /**
   * Set while a package is being replaced. `aside` is the folder of the earlier version until the new one is in place.
   */
  replacing: v.optional(v.object({ folder: folderName, aside: folderName })),
  /** Set while a new package is being moved into its folder. */
  placing: v.optional(storedPackage),
})

export type StoredPackage = Readonly<v.InferOutput<typeof storedPackage>>
type StoreIndex = Readonly<v.InferOutput<typeof storeIndex>>

export interface PackageStore {
  readonly root: string
  readonly packages: readonly StoredPackage[]
}

/** Throws while the disk of the store is disconnected: the store would look empty. */
export async function readStore(): Promise<PackageStore> {
  const root = await reachableRoot()
  const { packages, replacing } = await readIndex(root, takeReadable)
  return replacing ? changeStore(async changing => changing) : { root, packages }
}

export function folderOf({ root }: Pick<PackageStore, 'root'>, { folder }: StoredPackage): string {
  return path.join(root, folder)
}

/** Changes the store while no other process can. */
export function changeStore<Result>(change: (store: ChangingStore) => Promise<Result>): Promise<Result> {
  return withStoreLock(async () => change(await openForChange(await reachableRoot())))
}

/** Runs a task while no other process can change the store, even if the store's folder changes. */
export function withStoreLock<Result>(work: () => Promise<Result>): Promise<Result> {
  return withLock('live-preset-store', work)
}

async function reachableRoot(): Promise<string> {
  const root = await storeFolder()
  if (!(await isOutOfReach(root))) return root
  const text = {
    zh: `找不到存放直播预设的文件夹，它所在的磁盘可能未连接。请连接磁盘，或选择其他文件夹: ${root}`,
    en: `The folder of the live presets is out of reach. Connect its disk, or choose another folder: ${root}`,
    ja: `ライブプリセットのフォルダーにアクセスできません。ディスクを接続するか、別のフォルダーを選択してください: ${root}`,
  }
  throw new ActionFailure(text, { code: 'LIVE_PRESET_STORE_AWAY' })
}

/**
 * Opens the store for a change, and repairs it if a process was killed during its own change. The caller must hold the
 * store's lock.
 */
export async function openForChange(root: string): Promise<ChangingStore> {
  const { packages: known, replacing, placing } = await readIndex(root, requireAll)
  if (replacing) {
    const [folderPath, aside] = [path.join(root, replacing.folder), path.join(root, replacing.aside)]
    if (await exists(aside)) {
      await removeWithRetry(folderPath)
      await renameWithRetry(aside, folderPath)
    }
  }
  const hasArrived = placing && (await exists(path.join(root, placing.folder, 'manifest.json')))
  const packages = hasArrived ? [...known, placing] : known
  if (replacing || placing) await writeIndex(root, { packages })
  const leftovers = (await namesIn(root)).filter(name => /^\.(new|old)-[0-9a-f]{12}$/.test(name))
  for (const name of leftovers) await removeWithRetry(path.join(root, name)).catch(() => {})
  return new ChangingStore(root, packages)
}

export class ChangingStore implements PackageStore {
  readonly root: string
  packages: readonly StoredPackage[]

  constructor(root: string, packages: readonly StoredPackage[]) {
    this.root = root
    this.packages = packages
  }

  /**
   * Returns a path on the store's disk for unpacking a package. Files that are left there are deleted before the next
   * change.
   */
  newFolder(): string {
    return path.join(this.root, `.new-${randomBytes(6).toString('hex')}`)
  }

  find(packageId: string): StoredPackage | undefined {
    return this.packages.find(stored => stored.packageId === packageId)
  }

  /** Moves an unpacked package into the store. The earlier version stays until the new one is in place. */
  async put(unpacked: string, facts: Omit<StoredPackage, 'folder'>): Promise<StoredPackage> {
    const earlier = this.find(facts.packageId)
    const stored = { ...facts, folder: earlier?.folder ?? (await this.#freeFolder(facts.packageId)) }
    const folderPath = path.join(this.root, stored.folder)
    await untilOnDisk(unpacked)
    const aside = earlier && (await exists(folderPath)) ? await this.#moveAside(earlier) : null
    if (!earlier) await writeIndex(this.root, { packages: this.packages, placing: stored })
    try {
      await renameWithRetry(unpacked, folderPath)
      await this.#save([...this.packages.filter(other => other !== earlier), stored])
    } catch (error) {
      await removeWithRetry(folderPath)
      if (aside) await renameWithRetry(aside, folderPath)
      await this.#save(this.packages)
      throw error
    }
    if (aside) await removeWithRetry(aside).catch(() => {})
    return stored
  }

  /** Saves new facts about a package whose files stay unchanged. */
  async describe(facts: Omit<StoredPackage, 'folder'>): Promise<StoredPackage> {
    const earlier = this.find(facts.packageId)
    if (!earlier) throw new Error(`There is no package ${facts.packageId}`)
    const stored = { ...facts, folder: earlier.folder }
    await this.#save(this.packages.map(other => (other === earlier ? stored : other)))
    return stored
  }

  async remove(stored: StoredPackage): Promise<void> {
    const folderPath = path.join(this.root, stored.folder)
    const aside = (await exists(folderPath)) ? await this.#moveAside(stored) : null
    await this.#save(this.packages.filter(other => other !== stored))
    if (aside) await removeWithRetry(aside).catch(() => {})
  }

  /** Deletes the store's folder if it has no packages and no files of other programs. */
  async removeWhenEmpty(): Promise<void> {
    if (this.packages.length > 0) return
    await writeStateFile(indexFile(this.root), null)
    await removeWithRetry(downloadsIn(this.root)).catch(() => {})
    await rmdir(this.root).catch(() => {})
  }

  async #moveAside({ folder }: StoredPackage): Promise<string> {
    const aside = `.old-${randomBytes(6).toString('hex')}`
    await writeIndex(this.root, { packages: this.packages, replacing: { folder, aside } })
    try {
      await renameWithRetry(path.join(this.root, folder), path.join(this.root, aside))
    } catch {
      await this.#save(this.packages)
      const text = {
        zh: '直播预设正在使用中，请先停止播放再试',
        en: 'A file of this live preset is in use; stop the preset and try again',
        ja: 'このライブプリセットのファイルが使用中です。プリセットを停止してもう一度お試しください',
      }
      throw new ActionFailure(text, { code: 'LIVE_PRESET_IN_USE' })
    }
    return path.join(this.root, aside)
  }

  async #save(packages: readonly StoredPackage[]): Promise<void> {
    await writeIndex(this.root, { packages })
    this.packages = packages
  }

  async #freeFolder(packageId: string): Promise<string> {
    const wanted = packageId.replace(/[^\p{L}\p{N}_-]+/gu, '_').slice(0, 60)
    const stem = isPlainFileName(wanted) ? wanted : 'package'
    const usedNames = new Set((await namesIn(this.root)).map(name => name.toLowerCase()))
    const known = new Set(this.packages.map(({ folder }) => folder.toLowerCase()))
    for (let number = 1; ; number += 1) {
      const name = number === 1 ? stem : `${stem}-${number}`
      if (!usedNames.has(name.toLowerCase()) && !known.has(name.toLowerCase())) return name
    }
  }
}

/** Returns the folder for unfinished downloads. */
export function downloadsIn(root: string): string {
  return path.join(root, '.downloads')
}

function indexFile(root: string): string {
  return path.join(root, 'live-preset-store.json')
}

type PackagesRead = ReadResult<string, StoredPackage | null>

function takeReadable({ found, refused }: PackagesRead): PackagesRead['found'] {
  for (const { element, error } of refused) writeLog(`[live presets] ${element}: ${errorText(error)}`)
  return found
}

/** Without an index, searches the folder, and `take` decides about the packages that can't be read. */
async function readIndex(
  root: string,
  take: (packages: PackagesRead) => PackagesRead['found'],
): Promise<Omit<StoreIndex, 'schema'>> {
  const { success, output } = v.safeParse(storeIndex, await readStateFile(indexFile(root)))
  if (success) return output
  const found = take(await packagesIn(root)).filter(stored => stored !== null)
  return {
    packages: found.filter(({ packageId }, index) => found.findIndex(other => other.packageId === packageId) === index),
  }
}

const unknownSource = { sha256: '', remoteSha256: '', origin: 'import', editions: [] } as const

/**
 * Finds the packages in a folder without an index. Their origin is unknown, so they count as imported, which keeps
 * `prunePackages` from deleting them.
 */
async function packagesIn(root: string): Promise<PackagesRead> {
  const folders = (await namesIn(root)).filter(name => isPlainFileName(name) && name[0] !== '.')
  return readEach(folders, async folder => {
    const manifest = manifestOf(await readIfThere(path.join(root, folder, 'manifest.json')))
    if (!manifest) return null
    const { packageId, version, title } = manifest
    return { packageId, version, title, folder, ...unknownSource }
  })
}

/** Returns null if the folder isn't a package. */
function manifestOf(content: string | null): PackageManifest | null {
  try {
    return parseManifest(content)
  } catch {
    return null
  }
}

function writeIndex(root: string, index: Omit<StoreIndex, 'schema'>): Promise<void> {
  return writeStateFile(indexFile(root), { schema: 'live_preset_store', ...index })
}

async function exists(folderPath: string): Promise<boolean> {
  return (await statIfThere(folderPath)) !== null
}

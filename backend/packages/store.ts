import { randomBytes } from 'node:crypto'
import { readdir, readFile, rmdir, stat } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { isPlainFileName, removePatiently, renamePatiently } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { listOf, text } from '../../shared/outside-records.ts'
import { withClaim } from '../runtime/claim.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { ActionFailure } from '../vts/errors.ts'
import { storeFolder } from './location.ts'
import { parseManifest } from './manifest.ts'

/**
 * The store of live-preset packages: a folder for each package, and an index. Whatever the index does not name belongs
 * to somebody else and is never touched.
 */

const folderName = v.pipe(v.string(), v.check(isPlainFileName))

const storedPackage = v.object({
  packageId: v.string(),
  version: text,
  title: text,
  folder: folderName,
  /** Of the archive that it came in. */
  sha256: text,
  /** As the catalogue gave it; empty for a package that the user has brought. */
  remoteSha256: text,
  origin: v.picklist(['download', 'import']),
  /** Of the launcher, whose catalogues have it. Both editions share the store. */
  editions: listOf(v.string()),
})

const storeIndex = v.object({
  schema: v.literal('live_preset_store'),
  packages: listOf(storedPackage),
  /** A package that is just being exchanged. Its earlier version waits under another name until the new one is in place. */
  replacing: v.optional(v.object({ folder: folderName, aside: folderName })),
  /** A new one that is just being put into its place. */
  placing: v.optional(storedPackage),
})

export type StoredPackage = Readonly<v.InferOutput<typeof storedPackage>>
type StoreIndex = Readonly<v.InferOutput<typeof storeIndex>>

export interface PackageStore {
  readonly root: string
  readonly packages: readonly StoredPackage[]
}

export async function readStore(): Promise<PackageStore> {
  const root = await storeFolder()
  const { packages, replacing } = await readIndex(root)
  return replacing ? changeStore(async changing => changing) : { root, packages }
}

export function folderOf({ root }: Pick<PackageStore, 'root'>, { folder }: StoredPackage): string {
  return path.join(root, folder)
}

/** Runs a change while no other process changes the store. */
export function changeStore<Result>(change: (store: ChangingStore) => Promise<Result>): Promise<Result> {
  return withClaim('live-preset-store', async () => change(await openForChange(await storeFolder())))
}

/** Puts a store in order that a process was changing when it was ended. The caller holds the claim. */
export async function openForChange(root: string): Promise<ChangingStore> {
  const { packages: known, replacing, placing } = await readIndex(root)
  if (replacing) {
    const [place, aside] = [path.join(root, replacing.folder), path.join(root, replacing.aside)]
    if (await exists(aside)) {
      await removePatiently(place)
      await renamePatiently(aside, place)
    }
  }
  const hasArrived = placing && (await exists(path.join(root, placing.folder, 'manifest.json')))
  const packages = hasArrived ? [...known, placing] : known
  if (replacing || placing) await writeIndex(root, { packages })
  const leftovers = (await readdir(root).catch(() => [])).filter(name => /^\.(new|old)-[0-9a-f]{12}$/.test(name))
  for (const name of leftovers) await removePatiently(path.join(root, name)).catch(() => {})
  return new ChangingStore(root, packages)
}

export class ChangingStore implements PackageStore {
  readonly root: string
  packages: readonly StoredPackage[]

  constructor(root: string, packages: readonly StoredPackage[]) {
    this.root = root
    this.packages = packages
  }

  /** A place on the store's own disk to unpack a package in. What is left there goes with the next change. */
  newFolder(): string {
    return path.join(this.root, `.new-${randomBytes(6).toString('hex')}`)
  }

  find(packageId: string): StoredPackage | undefined {
    return this.packages.find(stored => stored.packageId === packageId)
  }

  /** Takes an unpacked package in. The earlier version stays until this one is in its place. */
  async put(unpacked: string, facts: Omit<StoredPackage, 'folder'>): Promise<StoredPackage> {
    const earlier = this.find(facts.packageId)
    const stored = { ...facts, folder: earlier?.folder ?? (await this.#freeFolder(facts.packageId)) }
    const place = path.join(this.root, stored.folder)
    await untilOnDisk(unpacked)
    const aside = earlier && (await exists(place)) ? await this.#setAside(earlier) : null
    if (!earlier) await writeIndex(this.root, { packages: this.packages, placing: stored })
    try {
      await renamePatiently(unpacked, place)
      await this.#save([...this.packages.filter(other => other !== earlier), stored])
    } catch (error) {
      await removePatiently(place)
      if (aside) await renamePatiently(aside, place)
      await this.#save(this.packages)
      throw error
    }
    if (aside) await removePatiently(aside).catch(() => {})
    return stored
  }

  /** New facts about a package whose files stay as they are. */
  async describe(facts: Omit<StoredPackage, 'folder'>): Promise<StoredPackage> {
    const earlier = this.find(facts.packageId)
    if (!earlier) throw new Error(`There is no package ${facts.packageId}`)
    const stored = { ...facts, folder: earlier.folder }
    await this.#save(this.packages.map(other => (other === earlier ? stored : other)))
    return stored
  }

  async remove(stored: StoredPackage): Promise<void> {
    const place = path.join(this.root, stored.folder)
    const aside = (await exists(place)) ? await this.#setAside(stored) : null
    await this.#save(this.packages.filter(other => other !== stored))
    if (aside) await removePatiently(aside).catch(() => {})
  }

  /** The folder goes with the last package, unless somebody keeps other things there. */
  async removeWhenEmpty(): Promise<void> {
    if (this.packages.length > 0) return
    await writeStateFile(indexFile(this.root), null)
    await removePatiently(downloadsIn(this.root)).catch(() => {})
    await rmdir(this.root).catch(() => {})
  }

  async #setAside({ folder }: StoredPackage): Promise<string> {
    const aside = `.old-${randomBytes(6).toString('hex')}`
    await writeIndex(this.root, { packages: this.packages, replacing: { folder, aside } })
    try {
      await renamePatiently(path.join(this.root, folder), path.join(this.root, aside))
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
    const taken = new Set((await readdir(this.root).catch(() => [])).map(name => name.toLowerCase()))
    const known = new Set(this.packages.map(({ folder }) => folder.toLowerCase()))
    for (let number = 1; ; number += 1) {
      const name = number === 1 ? stem : `${stem}-${number}`
      if (!taken.has(name.toLowerCase()) && !known.has(name.toLowerCase())) return name
    }
  }
}

/** Packages on their way. */
export function downloadsIn(root: string): string {
  return path.join(root, '.downloads')
}

function indexFile(root: string): string {
  return path.join(root, 'live-preset-store.json')
}

async function readIndex(root: string): Promise<StoreIndex> {
  const { success, output } = v.safeParse(storeIndex, await readStateFile(indexFile(root)))
  return success ? output : { schema: 'live_preset_store', packages: await packagesIn(root) }
}

const unknownSource = { sha256: '', remoteSha256: '', origin: 'import', editions: [] } as const

/** What lies there although no index tells of it. Nobody knows any more where it came from, so nothing takes it away. */
async function packagesIn(root: string): Promise<readonly StoredPackage[]> {
  const found = new Map<string, StoredPackage>()
  for (const folder of (await readdir(root).catch(() => [])).filter(name => isPlainFileName(name) && name[0] !== '.')) {
    const manifest = await readFile(path.join(root, folder, 'manifest.json'), 'utf8')
      .then(parseManifest)
      .catch(() => null)
    if (!manifest || found.has(manifest.packageId)) continue
    const { packageId, version, title } = manifest
    found.set(packageId, { packageId, version, title, folder, ...unknownSource })
  }
  return [...found.values()]
}

function writeIndex(root: string, index: Omit<StoreIndex, 'schema'>): Promise<void> {
  return writeStateFile(indexFile(root), { schema: 'live_preset_store', ...index })
}

function exists(place: string): Promise<boolean> {
  return stat(place).then(
    () => true,
    () => false,
  )
}

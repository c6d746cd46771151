/*
 * Brings a package archive into the store. `installPackage` reads the manifest, unpacks into a new
 * folder of the store, compares the digests with the manifest, and only then puts the folder in
 * place of the earlier version. A failure before that last step leaves the earlier version in use.
 * `importPackage` leads into the same path for a file that the user has chosen. The space check
 * and the failure for damage also serve the moving of the store.
 */
import path from 'node:path'
import { availableBytes } from '../../platform/disk-space.ts'
import { compareVersions } from '../../shared/versions.ts'
import { type Archive, type ArchivedFile, withArchive } from '../archives/read-archive.ts'
import { ActionFailure } from '../failures.ts'
import { sha256Of } from '../large-files.ts'
import { withUnfinished } from '../unfinished.ts'
import { contentsOf } from './contents.ts'
import { digestsOf } from './damage.ts'
import { type PackageManifest, parseManifest, payloadPathOf } from './manifest.ts'
import { changeStore, folderOf, type PackageStore, readStore, type StoredPackage } from './store.ts'

/**
 * Describes an archive and where it came from. `installPackage` stores both digests as they are
 * given and doesn't compare them with the archive, so the caller has to supply the right ones.
 */
export interface PackageFile {
  readonly file: string
  readonly sha256: string
  readonly remoteSha256: string
  readonly origin: StoredPackage['origin']
  readonly editions: StoredPackage['editions']
  /** What the catalogue says about the package. Null for a package that the user has imported. */
  readonly promised: { readonly packageId: string; readonly version: string } | null
}

/** Installs a package into the store. The earlier version stays until all files of the new one have been checked. */
export async function installPackage(source: PackageFile): Promise<StoredPackage> {
  return withArchive(source.file, async archive => {
    // The manifest is read and compared with the catalogue before the store is opened for a
    // change, so a wrong package costs no unpacking.
    const manifest = parseManifest(await archive.readText('manifest.json'))
    const { packageId, version, title } = manifest
    if (source.promised && !isPromised(manifest, source.promised)) throw anotherPackage()
    const { sha256, remoteSha256, origin } = source
    // Other entries of the archive, such as a "readme.txt" beside the manifest, are neither
    // unpacked nor counted in the needed space.
    const files = archive.files.filter(file => file.path === 'manifest.json' || file.path.startsWith('payload/'))
    return changeStore(async store => {
      // Comes before the first file is written. The earlier version is still on the disk then, so
      // there must be room for the new one beside it.
      await requireStoreSpace(store.root, sizeOf(files))
      const unpacked = store.newFolder()
      return withUnfinished(unpacked, async () => {
        const digests = await unpack(archive, files, unpacked)
        requireIntactFiles(manifest, digests)
        const earlier = store.find(packageId)
        // Editions add up over installations, without duplicates: `['a']` earlier and `['b', 'a']`
        // now give `['a', 'b']`. An import brings no editions and so keeps the earlier ones.
        const editions = [...new Set([...(earlier?.editions ?? []), ...source.editions])]
        const facts = { packageId, version, title, sha256, remoteSha256, origin, editions }
        // Windows can't replace files that are playing, and unchanged files needn't be replaced
        if (earlier && (await isUnchanged(store, earlier, digests))) return store.describe(facts)
        // Reached by a new package, and by one whose stored files differ, are incomplete or can't
        // be read.
        return store.put(unpacked, facts)
      })
    })
  })
}

/** Imports a package that the user has chosen. With `keepsNewer` it throws if a newer version is installed. */
export async function importPackage(file: string, keepsNewer: boolean): Promise<StoredPackage> {
  // Comes first because it reads just the manifest, while the digest needs the whole file.
  if (keepsNewer) await refuseOlder(file)
  const source = { file, sha256: await sha256Of(file), remoteSha256: '', origin: 'import', editions: [] } as const
  return installPackage({ ...source, promised: null })
}

/** Members of a failure with the code `LIVE_PRESET_OLDER`. */
export interface OlderPackage {
  readonly packagePath: string
  readonly title: string
  readonly version: string
  readonly installedVersion: string
}

async function refuseOlder(packagePath: string): Promise<void> {
  const manifest = await withArchive(packagePath, archive => archive.readText('manifest.json'))
  const { packageId, version, title } = parseManifest(manifest)
  const installed = (await readStore()).packages.find(stored => stored.packageId === packageId)
  // Only a result of -1, an older package, is refused. The same version passes, so a package can
  // be imported again, for example to repair its files.
  if (!installed || compareVersions(version, installed.version) !== -1) return
  const older: OlderPackage = { packagePath, title: title || packageId, version, installedVersion: installed.version }
  throw new ActionFailure(
    {
      zh: '已安装更新的版本',
      en: 'A newer version is installed',
      ja: 'より新しいバージョンがインストールされています',
    },
    { code: 'LIVE_PRESET_OLDER', ...older },
  )
}

/** Throws if the disk is too full. With the failure's code, the page offers to choose another folder. */
export async function requireStoreSpace(storageRoot: string, requiredBytes: number): Promise<void> {
  const free = await availableBytes(storageRoot)
  // An exact fit is enough: 500 bytes pass with 500 free, and 501 don't.
  if (requiredBytes <= free) return
  throw new ActionFailure(
    {
      zh: '直播预设所在磁盘空间不足',
      en: 'The disk of the live presets has not enough room',
      ja: 'ライブプリセットのディスクの空き容量が足りません',
    },
    { code: 'LIVE_PRESET_DISK_SPACE_LOW', requiredBytes, availableBytes: free, storageRoot },
  )
}

type Digests = ReadonlyMap<string, string>

/**
 * Unpacks the files one after another and collects the digest that each unpacking returns, so they
 * needn't be read again. The keys are the paths in the archive, such as "payload/a.png", which the
 * two comparisons below rely on.
 */
async function unpack(archive: Archive, files: readonly ArchivedFile[], folder: string): Promise<Digests> {
  const digests = new Map<string, string>()
  for (const file of files) digests.set(file.path, await archive.unpack(file, path.join(folder, file.path)))
  return digests
}

function isPromised(
  manifest: PackageManifest,
  { packageId, version }: { packageId: string; version: string },
): boolean {
  // The id must always match. The version counts only if the catalogue names one.
  return manifest.packageId === packageId && (version === '' || manifest.version === version)
}

/** Throws if a file's digest differs from the one in the manifest. */
function requireIntactFiles(manifest: PackageManifest, digests: Digests): void {
  // The map's keys have forward slashes, so a manifest path like `payload\a.png` is converted
  // before the lookup. If an asset has a digest but its file is not in the archive, the lookup
  // gives undefined and the package counts as damaged. An asset for which `digestsOf` returns
  // nothing passes.
  const isWhole = manifest.assets.every(asset =>
    digestsOf(asset).every(sha256 => sha256 === digests.get(payloadPathOf(asset).replaceAll('\\', '/'))),
  )
  if (!isWhole) throw damagedPackage()
}

async function isUnchanged(store: PackageStore, earlier: StoredPackage, digests: Digests): Promise<boolean> {
  // A folder that is gone or can't be read counts as empty. That never equals the new files, which
  // include at least the manifest, so the package is put in place again.
  const present = await contentsOf(folderOf(store, earlier)).catch(() => [])
  // The equal count is needed besides the digests. If 2 of 3 files are left and both match,
  // `every` alone would be true, and the missing file would not come back.
  return (
    present.length === digests.size && present.every(({ relativePath, sha256 }) => digests.get(relativePath) === sha256)
  )
}

function sizeOf(files: readonly ArchivedFile[]): number {
  return files.reduce((total, { size }) => total + size, 0)
}

/**
 * Also thrown when the store is moved and a copied package differs from its source.
 */
export function damagedPackage(): ActionFailure {
  return new ActionFailure({
    zh: '直播预设包已损坏，原有版本保持不变',
    en: 'The live-preset package is damaged; what was installed before stays as it is',
    ja: 'ライブプリセットパッケージが破損しています。以前インストールしたものはそのままです',
  })
}

function anotherPackage(): ActionFailure {
  return new ActionFailure({
    zh: '下载到的不是目录中的直播预设包，原有版本保持不变',
    en: 'The download is not the package that the catalogue names; what was installed before stays as it is',
    ja: 'ダウンロードしたものはカタログのパッケージと一致しません。以前インストールしたものはそのままです',
  })
}

/*
 * Unpacks the assets of a shared archive into staging folders, compares their hashes and hands the
 * results to a callback. Two staging folders are open at once, and each asset goes to one of them
 * by its domain and sealing. The callback runs only after the last asset has passed, so a damaged
 * bundle fails before anything is used.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { type Archive, type ArchivedFile, requireSpace } from '../archives/read-archive.ts'
import { isModelOrItemFile, isWebItemFile } from '../assets/file-kinds.ts'
import { type StagedAsset, withStaging } from '../assets/staging.ts'
import type { Progress } from '../command.ts'
import type { Installation } from '../vts/installation.ts'
import { type ArchivedAsset, type BundledAsset, damagedBundle } from './bundle.ts'
import { byteProgress } from './byte-progress.ts'

export interface UnpackedAsset {
  readonly asset: BundledAsset
  readonly staged: StagedAsset
  /** Digest of all files of the asset. */
  readonly digest: string
}

/**
 * Unpacks and checks all assets, then passes them to `use`. Each is unpacked on the disk where it will be installed, so
 * that it can be moved there.
 */
export function unpackAssets<Result>(
  archive: Archive,
  assets: readonly ArchivedAsset[],
  installation: Installation,
  progress: (progress: Progress) => void,
  use: (unpacked: readonly UnpackedAsset[]) => Promise<Result>,
): Promise<Result> {
  return withStaging(installation, vtsStaging =>
    withStaging({ assets: backendStateFolder() }, launcherStaging => {
      const stagingOf = (asset: BundledAsset) => (belongsToLauncher(asset) ? launcherStaging : vtsStaging)
      // Chained inside both callbacks, so that neither of their promises settles before `use` has
      // finished with the staged files.
      return unpackAll(archive, assets, stagingOf, progress).then(use)
    }),
  )
}

/** Returns true for music and encrypted assets, which are stored in the launcher's own folder. */
function belongsToLauncher({ domain, isSealed }: BundledAsset): boolean {
  return domain === 'audio' || (isSealed && domain !== 'models')
}

async function unpackAll(
  archive: Archive,
  assets: readonly ArchivedAsset[],
  stagingOf: (asset: BundledAsset) => string,
  progress: (progress: Progress) => void,
): Promise<readonly UnpackedAsset[]> {
  const packed = new Map(archive.files.map(file => [file.path, file]))
  const onBytes = progressReporter(archive.files, progress)
  // Several assets can share their files, which are then unpacked once
  const digests = new Map<string, string>()
  const unpacked: UnpackedAsset[] = []
  for (const { asset, root } of assets) {
    const staging = stagingOf(asset)
    const isAllowed = asset.entry ? isWebItemFile : isModelOrItemFile
    // In a folder asset, files of other kinds are dropped without an error and don't enter the
    // digest. Other assets are not filtered.
    const files = asset.files.filter(({ path: name }) => !asset.isFolder || isAllowed(name))
    if (files.length === 0) throw damagedBundle()
    await requireSpace(
      staging,
      files.flatMap(({ path: name }) => packed.get(name) ?? []),
    )
    const unpackedPath = path.join(staging, root)
    const hash = createHash('sha256')
    for (const { path: name, sha256 } of files) {
      const file = packed.get(name)
      if (!file) throw damagedBundle()
      // A digest is stored only after an asset's last file, so this skips just later assets with
      // the same root.
      if (digests.has(unpackedPath)) continue
      const found = await archive.unpack(file, path.join(staging, name), onBytes)
      if (sha256 !== '' && sha256 !== found) throw damagedBundle()
      // Uses the path below the root, so the digest doesn't depend on the asset's place in the
      // archive: with root `items/cat`, the file `items/cat/a.png` adds `/a.png` and its hash. The
      // order of `asset.files` does count.
      hash.update(`${name.slice(root.length)}\0${found}\n`)
    }
    // For a skipped asset `hash` has received nothing, so the stored digest must come first.
    const digest = digests.get(unpackedPath) ?? hash.digest('hex')
    digests.set(unpackedPath, digest)
    unpacked.push({ asset, staged: { path: unpackedPath, name: path.basename(root) }, digest })
  }
  return unpacked
}

function progressReporter(files: readonly ArchivedFile[], progress: (progress: Progress) => void) {
  const total = files.reduce((sum, { size }) => sum + size, 0)
  return byteProgress({ key: 'progress.unpackingAssets', message: '正在解压素材...' }, total, progress)
}

import { createHash } from 'node:crypto'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { type Archive, type ArchivedFile, requireSpace } from '../archives/read-archive.ts'
import { belongsToFigure, belongsToPage } from '../assets/file-kinds.ts'
import { type StagedAsset, withStaging } from '../assets/staging.ts'
import type { Progress } from '../command.ts'
import type { Installation } from '../vts/installation.ts'
import { type BundledAsset, damagedBundle, type PlacedAsset } from './bundle.ts'

export interface UnpackedAsset {
  readonly asset: BundledAsset
  readonly staged: StagedAsset
  /** The same for the same content. */
  readonly digest: string
}

/** Unpacks and checks all assets, each on the disk where it will have its place, and hands them on. */
export function unpackAssets<Result>(
  archive: Archive,
  assets: readonly PlacedAsset[],
  installation: Installation,
  progress: (progress: Progress) => void,
  use: (unpacked: readonly UnpackedAsset[]) => Promise<Result>,
): Promise<Result> {
  return withStaging(installation, besideVts =>
    withStaging({ assets: backendStateFolder() }, besideOwn => {
      const stagingOf = (asset: BundledAsset) => (belongsToLauncher(asset) ? besideOwn : besideVts)
      return unpackAll(archive, assets, stagingOf, progress).then(use)
    }),
  )
}

/** Music and protected assets do not go into VTube Studio's folders. */
function belongsToLauncher({ domain, isSealed }: BundledAsset): boolean {
  return domain === 'audio' || (isSealed && domain !== 'models')
}

async function unpackAll(
  archive: Archive,
  assets: readonly PlacedAsset[],
  stagingOf: (asset: BundledAsset) => string,
  progress: (progress: Progress) => void,
): Promise<readonly UnpackedAsset[]> {
  const packed = new Map(archive.files.map(file => [file.path, file]))
  const onBytes = progressOver(archive.files, progress)
  // two records may share their files
  const digests = new Map<string, string>()
  const unpacked: UnpackedAsset[] = []
  for (const { asset, root } of assets) {
    const staging = stagingOf(asset)
    const belongs = asset.entry ? belongsToPage : belongsToFigure
    const files = asset.files.filter(({ path: name }) => !asset.isFolder || belongs(name))
    if (files.length === 0) throw damagedBundle()
    await requireSpace(
      staging,
      files.flatMap(({ path: name }) => packed.get(name) ?? []),
    )
    const place = path.join(staging, root)
    const hash = createHash('sha256')
    for (const { path: name, sha256 } of files) {
      const file = packed.get(name)
      if (!file) throw damagedBundle()
      if (digests.has(place)) continue
      const found = await archive.unpack(file, path.join(staging, name), onBytes)
      if (sha256 !== '' && sha256 !== found) throw damagedBundle()
      hash.update(`${name.slice(root.length)}\0${found}\n`)
    }
    const digest = digests.get(place) ?? hash.digest('hex')
    digests.set(place, digest)
    unpacked.push({ asset, staged: { path: place, name: path.basename(root) }, digest })
  }
  return unpacked
}

function progressOver(files: readonly ArchivedFile[], progress: (progress: Progress) => void) {
  const total = files.reduce((sum, { size }) => sum + size, 0)
  let downloaded = 0
  let told = 0
  return (bytes: number) => {
    downloaded += bytes
    if (Date.now() - told < 200) return
    told = Date.now()
    const percent = Math.min(99, Math.floor((100 * downloaded) / total))
    progress({ scope: 'share_bundle', message: '正在解压素材...', percent, downloaded, total })
  }
}

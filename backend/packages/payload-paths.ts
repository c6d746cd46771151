import path from 'node:path'
import { insidePackage, type PackageAsset, payloadPathOf } from './manifest.ts'

/**
 * Where each asset will lie in the package. The page makes the paths from file names, so two files of one name would
 * share a place: the later one gets its asset's id into the name. Windows tells no capitals.
 */
export function distinctPaths(assets: readonly PackageAsset[]): ReadonlyMap<string, string> {
  const taken = new Set<string>()
  const paths = new Map<string, string>()
  for (const asset of assets) {
    const wanted = payloadPathOf(asset)
    if (wanted === '') continue
    const { dir, name, ext } = path.posix.parse(wanted.replaceAll('\\', '/'))
    const id = asset.assetId.replace(/[^\p{L}\p{N}_-]/gu, '_').slice(0, 100)
    const usable = insidePackage('', wanted) ? [`${dir}/${name}${ext}`, `${dir}/${name}_${id}${ext}`] : []
    const options = [...usable, `payload/assets/${id}`, ...numbered(`payload/assets/${id}`, assets.length)]
    const free = options.find(option => !taken.has(option.toLowerCase())) ?? wanted
    taken.add(free.toLowerCase())
    paths.set(asset.assetId, free)
  }
  return paths
}

function numbered(stem: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => `${stem}_${index + 2}`)
}

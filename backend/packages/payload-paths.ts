import path from 'node:path'
import { insidePackage, type PackageAsset, payloadPathOf } from './manifest.ts'

/**
 * Returns a distinct path in the package for each asset. The page makes paths from file names, so two assets can have
 * the same path, or one that differs only in case, which is the same to Windows. The later asset gets its id appended.
 */
export function distinctPaths(assets: readonly PackageAsset[]): ReadonlyMap<string, string> {
  const usedPaths = new Set<string>()
  const paths = new Map<string, string>()
  for (const asset of assets) {
    const wanted = payloadPathOf(asset)
    if (wanted === '') continue
    const { dir, name, ext } = path.posix.parse(wanted.replaceAll('\\', '/'))
    const id = asset.assetId.replace(/[^\p{L}\p{N}_-]/gu, '_').slice(0, 100)
    const usable = insidePackage('', wanted) ? [`${dir}/${name}${ext}`, `${dir}/${name}_${id}${ext}`] : []
    const options = [...usable, `payload/assets/${id}`, ...numbered(`payload/assets/${id}`, assets.length)]
    const free = options.find(option => !usedPaths.has(option.toLowerCase())) ?? wanted
    usedPaths.add(free.toLowerCase())
    paths.set(asset.assetId, free)
  }
  return paths
}

function numbered(stem: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => `${stem}_${index + 2}`)
}

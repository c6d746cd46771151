import path from 'node:path'
import * as v from 'valibot'
import { isBackgroundFile, isItemFile, isMusic } from '../../shared/media-files.ts'
import { isBoundless } from '../../shared/outside-records.ts'
import type { Archive } from '../archives/read-archive.ts'
import { belongsToFigure } from '../assets/file-kinds.ts'
import { presetEnding } from '../vts/effect-presets.ts'
import {
  assetsFile,
  type BundledAsset,
  boundlessBundle,
  bundledAssets,
  damagedBundle,
  manifestFile,
  type PlacedAsset,
} from './bundle.ts'

export interface BundleContent {
  readonly listed: readonly PlacedAsset[]
  /** Of other versions, which have no list or another one: their places in the archive say what they are. */
  readonly unlisted: readonly PlacedAsset[]
  /** Names of the files of which nothing says what they are. */
  readonly unread: readonly string[]
}

export async function readContent(archive: Archive): Promise<BundleContent> {
  const listed = (await readList(archive)).map(asset => ({ asset, root: rootOf(asset) }))
  const known = new Set([
    manifestFile,
    assetsFile,
    ...listed.flatMap(({ asset }) => asset.files.map(file => file.path)),
  ])
  const others = archive.files.map(file => file.path).filter(file => !known.has(file))
  const unlisted = assetsByPlace(others)
  const taken = new Set(unlisted.flatMap(({ asset }) => asset.files.map(file => file.path)))
  return { listed, unlisted, unread: others.filter(file => !taken.has(file)).map(file => path.posix.basename(file)) }
}

/** Empty in a bundle that carries settings alone. */
async function readList(archive: Archive): Promise<readonly BundledAsset[]> {
  const content = await archive.readText(assetsFile)
  if (content === null) return []
  const { success, output } = v.safeParse(v.pipe(v.string(), v.parseJson(), bundledAssets), content)
  if (!success) throw damagedBundle()
  if (isBoundless(output)) throw boundlessBundle()
  return output.assets
}

function rootOf({ files, isFolder }: BundledAsset): string {
  const root = /^assets\/\d+\/[^/]+/.exec(files[0]?.path ?? '')?.[0]
  const isSound = (name: string) => (isFolder ? name.startsWith(`${root}/`) : name === root)
  if (!root || !files.every(file => isSound(file.path))) throw damagedBundle()
  return root
}

interface Kind {
  readonly domain: BundledAsset['domain']
  readonly isFile: (name: string) => boolean
  /** Nothing else has such a file. */
  readonly showsByItself?: true
  readonly mayBeFolder?: true
}

const kinds: readonly Kind[] = [
  { domain: 'items', isFile: isItemFile, mayBeFolder: true },
  { domain: 'backgrounds', isFile: isBackgroundFile },
  { domain: 'effects', isFile: name => name.toLowerCase().endsWith(presetEnding), showsByItself: true },
  { domain: 'audio', isFile: isMusic, showsByItself: true },
  { domain: 'models', isFile: name => /\.dat$/i.test(name), showsByItself: true, mayBeFolder: true },
]

function assetsByPlace(files: readonly string[]): readonly PlacedAsset[] {
  const placed = files.flatMap(file => placeOf(file) ?? [])
  return [...new Map(placed.map(place => [place.root, place])).values()].map(({ root, domain, isFolder }) => {
    const fileName = path.posix.basename(root)
    const own = placed.filter(place => place.root === root).map(({ file }) => ({ path: file, sha256: '' }))
    const isSealed = domain === 'models' && !isFolder
    return {
      root,
      asset: { domain, id: fileName, name: fileName, fileName, isFolder, entry: '', isSealed, files: own },
    }
  })
}

/** A folder that is named for a kind of assets tells what lies in it. */
function placeOf(file: string) {
  const parts = file.split('/')
  const ofName = (name = '') => kinds.find(({ domain }) => domain === name.toLowerCase())
  const index = parts.findIndex(ofName)
  const kind = ofName(parts[index]) ?? kinds.find(({ showsByItself, isFile }) => showsByItself && isFile(file))
  if (!kind) return null
  const { domain, isFile, mayBeFolder } = kind
  const isFolder = index >= 0 && parts.length > index + 2
  if (isFolder) {
    return mayBeFolder && belongsToFigure(file)
      ? { file, domain, isFolder, root: parts.slice(0, index + 2).join('/') }
      : null
  }
  return isFile(file) ? { file, domain, isFolder, root: file } : null
}

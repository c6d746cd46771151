/*
 * Sorts the files of an opened bundle into the assets that `assets.json` declares, those that only
 * their paths give away, and the names of leftovers. `readContent` drives this: it reads the list,
 * claims the listed files and the two record files, and hands just the unclaimed rest to the
 * recognition by path. Both routes give an asset together with its `root`, the path of its file or
 * folder in the archive. A malformed list ends the reading with an error, while a file that
 * recognition can't place only lands in `unknownFiles`.
 */
import path from 'node:path'
import * as v from 'valibot'
import { isBackgroundFile, isItemFile, isMusic } from '../../shared/media-files.ts'
import { isTooLarge } from '../../shared/outside-records.ts'
import type { Archive } from '../archives/read-archive.ts'
import { isModelOrItemFile } from '../assets/file-kinds.ts'
import { presetExtension } from '../vts/effect-presets.ts'
import {
  type ArchivedAsset,
  assetsFile,
  type BundledAsset,
  bundledAssets,
  damagedBundle,
  manifestFile,
  oversizedBundle,
} from './bundle.ts'

export interface BundleContent {
  readonly listed: readonly ArchivedAsset[]
  /**
   * Assets that `assets.json` doesn't list, recognized by their paths. Bundles of other launcher versions have them.
   */
  readonly unlisted: readonly ArchivedAsset[]
  /** Names of files that can't be assigned to any asset. */
  readonly unknownFiles: readonly string[]
}

export async function readContent(archive: Archive): Promise<BundleContent> {
  const listed = (await readList(archive)).map(asset => ({ asset, root: rootOf(asset) }))
  // Files claimed here are kept from recognition, so that no path belongs to both a listed and an
  // unlisted asset.
  const known = new Set([
    manifestFile,
    assetsFile,
    ...listed.flatMap(({ asset }) => asset.files.map(file => file.path)),
  ])
  const others = archive.files.map(file => file.path).filter(file => !known.has(file))
  const unlisted = recognizeAssets(others)
  const assignedFiles = new Set(unlisted.flatMap(({ asset }) => asset.files.map(file => file.path)))
  return {
    listed,
    unlisted,
    unknownFiles: others.filter(file => !assignedFiles.has(file)).map(file => path.posix.basename(file)),
  }
}

/** Returns the assets in `assets.json`, or none if the bundle contains only settings. */
async function readList(archive: Archive): Promise<readonly BundledAsset[]> {
  const content = await archive.readText(assetsFile)
  if (content === null) return []
  // Broken JSON and a wrong structure both come back as a failed parse, so one check covers them.
  const { success, output } = v.safeParse(v.pipe(v.string(), v.parseJson(), bundledAssets), content)
  if (!success) throw damagedBundle()
  if (isTooLarge(output)) throw oversizedBundle()
  return output.assets
}

function rootOf({ files, isFolder }: BundledAsset): string {
  // For `assets/3/Hat/img/a.png` the root is `assets/3/Hat`. An asset without files has no root
  // and counts as damaged.
  const root = /^assets\/\d+\/[^/]+/.exec(files[0]?.path ?? '')?.[0]
  const isSound = (name: string) => (isFolder ? name.startsWith(`${root}/`) : name === root)
  if (!root || !files.every(file => isSound(file.path))) throw damagedBundle()
  return root
}

interface AssetKind {
  readonly domain: BundledAsset['domain']
  readonly isFile: (name: string) => boolean
  /** True if the file name alone is enough to recognize the domain. */
  readonly isKnownByName?: true
  readonly mayBeFolder?: true
}

const kinds: readonly AssetKind[] = [
  { domain: 'items', isFile: isItemFile, mayBeFolder: true },
  { domain: 'backgrounds', isFile: isBackgroundFile },
  { domain: 'effects', isFile: name => name.toLowerCase().endsWith(presetExtension), isKnownByName: true },
  { domain: 'audio', isFile: isMusic, isKnownByName: true },
  { domain: 'models', isFile: name => /\.dat$/i.test(name), isKnownByName: true, mayBeFolder: true },
]

function recognizeAssets(files: readonly string[]): readonly ArchivedAsset[] {
  const recognized = files.flatMap(file => recognizeFile(file) ?? [])
  // Files of one folder share a root, so the map leaves one entry per asset, in the order in which
  // the roots first appear.
  return [...new Map(recognized.map(recognizedFile => [recognizedFile.root, recognizedFile])).values()].map(
    ({ root, domain, isFolder }) => {
      const fileName = path.posix.basename(root)
      const own = recognized
        .filter(recognizedFile => recognizedFile.root === root)
        .map(({ file }) => ({ path: file, sha256: '' }))
      // A model outside a folder can only have been recognized as a `.dat` file.
      const isSealed = domain === 'models' && !isFolder
      return {
        root,
        asset: { domain, id: fileName, name: fileName, fileName, isFolder, entry: '', isSealed, files: own },
      }
    },
  )
}

/** Recognizes an asset by a folder that is named after a domain, such as `items`, or else by its file name. */
function recognizeFile(file: string) {
  const parts = file.split('/')
  const ofName = (name = '') => kinds.find(({ domain }) => domain === name.toLowerCase())
  // In `assets/Items/Cat/cat.model3.json` the index is 1. Four parts are more than 1 + 2, so this
  // is a folder with the root `assets/Items/Cat`. In `items/kite.png` two parts aren't more than 0
  // + 2, so the file is the asset itself.
  const index = parts.findIndex(ofName)
  const kind = ofName(parts[index]) ?? kinds.find(({ isKnownByName, isFile }) => isKnownByName && isFile(file))
  if (!kind) return null
  const { domain, isFile, mayBeFolder } = kind
  const isFolder = index >= 0 && parts.length > index + 2
  if (isFolder) {
    return mayBeFolder && isModelOrItemFile(file)
      ? { file, domain, isFolder, root: parts.slice(0, index + 2).join('/') }
      : null
  }
  return isFile(file) ? { file, domain, isFolder, root: file } : null
}

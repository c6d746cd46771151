import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'
import { matchesDigests, packageFolderOf } from './damage.ts'
import { storeFolder } from './location.ts'
import { insidePackage, parseManifest, payloadPathOf } from './manifest.ts'
import { damagedPreset } from './presets.ts'

/**
 * Throws if a package's file is damaged: viewers would see half an image. Files outside the package store are not
 * checked.
 */
export async function requireIntactPayload(file: string): Promise<void> {
  const store = await storeFolder()
  if (!isInside(store, file)) return
  const folder = packageFolderOf(file, store)
  const { assets } = parseManifest(await readFile(path.join(folder, 'manifest.json'), 'utf8'))
  const asset = assets.find(candidate => insidePackage(folder, payloadPathOf(candidate)) === file)
  if (asset && !(await matchesDigests(file, asset, store))) throw damagedPreset()
}

import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'
import { isAsPacked, packageFolderOf } from './damage.ts'
import { storeFolder } from './location.ts'
import { insidePackage, parseManifest, payloadPathOf } from './manifest.ts'
import { damagedPreset } from './presets.ts'

/** Half a picture would be on air. A file that belongs to no package is as its owner wants it. */
export async function requireWholePayload(file: string): Promise<void> {
  const store = await storeFolder()
  if (!isInside(store, file)) return
  const folder = packageFolderOf(file, store)
  const { assets } = parseManifest(await readFile(path.join(folder, 'manifest.json'), 'utf8'))
  const asset = assets.find(candidate => insidePackage(folder, payloadPathOf(candidate)) === file)
  if (asset && !(await isAsPacked(file, asset, store))) throw damagedPreset()
}

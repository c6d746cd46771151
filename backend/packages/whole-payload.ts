import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'
import { sha256Of } from '../large-files.ts'
import { digestsOf, noteDamage } from './damage.ts'
import { storeFolder } from './location.ts'
import { insidePackage, parseManifest, payloadPathOf } from './manifest.ts'
import { damagedPreset } from './presets.ts'

/** Half a picture would be on air. A file that belongs to no package is as its owner wants it. */
export async function requireWholePayload(file: string): Promise<void> {
  const store = await storeFolder()
  if (!isInside(store, file)) return
  const folder = path.join(store, path.relative(store, file).split(path.sep)[0] ?? '')
  const { assets } = parseManifest(await readFile(path.join(folder, 'manifest.json'), 'utf8'))
  const asset = assets.find(candidate => insidePackage(folder, payloadPathOf(candidate)) === file)
  const digests = asset ? digestsOf(asset) : []
  const found = digests.length > 0 ? await sha256Of(file) : ''
  if (digests.every(digest => digest === found)) return
  await noteDamage(folder)
  throw damagedPreset()
}

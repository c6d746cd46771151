import { readFile } from 'node:fs/promises'
import { isBackgroundFile, isItemFile, isMusic } from '../../shared/media-files.ts'
import { readPreset } from '../assets/install.ts'
import { isDiskError } from '../disk-errors.ts'
import { parseForeignJson } from '../json-file.ts'
import { isIntact } from '../models/encrypted-models.ts'
import { readDescription } from '../models/sealed-file.ts'
import { layersOf } from '../vts/item-scene-template.ts'
import { filesOf, requireReadable } from './asset-files.ts'
import type { AssetToShare } from './asset-source.ts'

/**
 * Returns false if the file is damaged or has the wrong kind, since another launcher would then refuse the whole
 * bundle. Throws if one of its files can't be read.
 */
export async function isInstallable(domain: string, source: AssetToShare): Promise<boolean> {
  await requireReadable(source.path, await filesOf(source))
  return (await unlessDamaged(() => hasValidContent(domain, source))) === true
}

async function hasValidContent(domain: string, { path: file, isFolder, isSealed }: AssetToShare): Promise<boolean> {
  if (isSealed) return domain === 'models' ? isIntact(file) : 'payload' in readDescription(file)
  if (domain === 'items') return isFolder || isItemFile(file)
  if (domain === 'models') return isFolder
  if (domain === 'effects') await readPreset(file)
  if (domain === 'itemScenes') layersOf(parseForeignJson(await readFile(file, 'utf8')))
  if (domain === 'backgrounds') return !isFolder && isBackgroundFile(file)
  return !isFolder && (domain !== 'audio' || isMusic(file))
}

/** Returns null if the content is damaged. Throws if the disk can't be read, since the file may be intact. */
export async function unlessDamaged<Content>(read: () => Promise<Content>): Promise<Content | null> {
  try {
    return await read()
  } catch (error) {
    if (isDiskError(error)) throw error
    return null
  }
}

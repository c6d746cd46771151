import { isItemFile } from '../../shared/media-files.ts'
import { readPreset } from '../assets/install.ts'
import { readJsonFile } from '../json-file.ts'
import { isWhole } from '../models/encrypted-models.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import { layersOf } from '../vts/item-scene-template.ts'
import type { AssetSource } from './asset-source.ts'

/** A single damaged file among hundreds would keep the other computer from taking in the whole bundle. */
export async function isInstallable(domain: string, { path: file, isFolder, isSealed }: AssetSource): Promise<boolean> {
  try {
    if (isSealed && domain !== 'models') return isSealedPayload(file)
    if (isSealed) return isWhole(file)
    if (domain === 'effects') await readPreset(file)
    else if (domain === 'itemScenes') layersOf(await readJsonFile(file))
    else if (domain === 'items') return isFolder || isItemFile(file)
    else return isFolder === (domain === 'models')
    return true
  } catch {
    return false
  }
}

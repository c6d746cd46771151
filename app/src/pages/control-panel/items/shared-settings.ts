import { filledText, isRecord, recordsIn, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { TabResource } from '../resource.ts'
import { cpUserData } from '../user-data.ts'
import { getLayer, getLoadSettings, isDefaultLoad } from './load-settings.ts'

/** An item's load settings in bundles and packages. */
export interface ItemResourceConfig {
  readonly domain: 'items'
  readonly id: string
  readonly type: 'item'
  readonly fileName: string
  readonly name: string
  readonly data: { readonly load: object; readonly order?: object }
}

export function itemResourceConfig(resource?: TabResource | null): ItemResourceConfig | null {
  if (resource?.type !== 'item') return null
  const { cardId, sourceFileName, fileName }: UnknownRecord = resource.raw ?? {}
  const id = filledText(cardId, sourceFileName, fileName, resource.id)
  if (!id) return null
  const order = getLayer(id)
  return {
    domain: 'items',
    id,
    type: 'item',
    fileName: filledText(sourceFileName, fileName, resource.id, id),
    name: filledText(resource.name, fileName, id),
    data: { load: getLoadSettings(id), ...(order === null ? {} : { order: { order } }) },
  }
}

/** Applies load settings from an imported bundle or package. Settings that the user has chosen are kept. */
export function applyItemResourceConfigs(configs: unknown = []): void {
  for (const config of recordsIn(configs)) {
    if (config.domain !== 'items' || !config.id || !isRecord(config.data)) continue
    for (const id of namesIn(config, config.data)) {
      applySettings('load', id, config.data.load)
      applySettings('order', id, config.data.order)
    }
  }
}

/**
 * Returns the file names that a configuration applies to. Official packages may only change settings of their own
 * files.
 */
function namesIn(config: UnknownRecord, data: UnknownRecord): readonly string[] {
  const names = [config.id, config.fileName, data.id, data.fileName].map(name => textOf(name).trim())
  const isOfficial = config.source === 'official_live_preset'
  return [...new Set(names)].filter(name => name !== '' && (!isOfficial || /^tvr_/i.test(name)))
}

/** Stores imported settings, unless they are the defaults or the user has chosen others. */
function applySettings(part: 'load' | 'order', id: string, given: unknown): void {
  const key = `${part}:${id}`
  const isChosen = (record: UnknownRecord) =>
    part === 'load' ? !isDefaultLoad(record) : Object.keys(record).length > 0
  const hasChoice = isChosen(cpUserData.getMeta('items', key))
  if (isRecord(given) && isChosen(given) && !hasChoice) cpUserData.setMeta('items', key, given)
}

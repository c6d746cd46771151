import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { CPResourceCatalog } from '../user-data.ts'
import { isOfPreset } from './item-names.ts'

/** Sorts items like their cards. Those that the user hasn't sorted and that come from live presets are last. */
export function inCardOrder(items: readonly ItemRecord[]): readonly ItemRecord[] {
  const isPreset = ({ fileName }: ItemRecord) => isOfPreset(fileName)
  const presetsLast = items.toSorted((one, other) => Number(isPreset(one)) - Number(isPreset(other)))
  return CPResourceCatalog.sortItems('items', presetsLast, ({ fileName }) => fileName, {
    isBuiltin: item => item.isBuiltinAsset || isPreset(item),
  })
}

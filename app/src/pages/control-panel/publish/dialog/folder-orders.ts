import type { PublishGroup } from '../layout.ts'

export interface FiledPreset {
  readonly scriptId: string
  readonly folderName: string
  /** In the last version; 0 for none. */
  readonly rememberedOrder: number
}

/** Numbers the folders of the package: those of the workflow list as they stand there, then the creator's own. */
export function folderOrders(
  groups: readonly PublishGroup[],
  presets: readonly FiledPreset[],
): ReadonlyMap<string, number> {
  const numbers = new Map<string, number>()
  for (const { folderName } of groups) {
    if (folderName && !numbers.has(folderName)) numbers.set(folderName, numbers.size + 1)
  }
  let next = numbers.size + 1
  for (const { folderName, rememberedOrder } of presets) {
    if (!folderName || numbers.has(folderName)) continue
    const number = Math.max(next, rememberedOrder)
    numbers.set(folderName, number)
    next = number + 1
  }
  return new Map(presets.map(({ scriptId, folderName }) => [scriptId, numbers.get(folderName) ?? 0]))
}

import type { PublishGroup } from '../layout.ts'

export interface FiledPreset {
  readonly scriptId: string
  readonly folderName: string
  /** Folder number in the last published version; 0 if there is none. */
  readonly publishedOrder: number
}

/**
 * Numbers the folders of the package: first those of the workflow list in its order, then folders that the creator has
 * typed in.
 */
export function folderOrders(
  groups: readonly PublishGroup[],
  presets: readonly FiledPreset[],
): ReadonlyMap<string, number> {
  const numbers = new Map<string, number>()
  for (const { folderName } of groups) {
    if (folderName && !numbers.has(folderName)) numbers.set(folderName, numbers.size + 1)
  }
  let next = numbers.size + 1
  for (const { folderName, publishedOrder } of presets) {
    if (!folderName || numbers.has(folderName)) continue
    const number = Math.max(next, publishedOrder)
    numbers.set(folderName, number)
    next = number + 1
  }
  return new Map(presets.map(({ scriptId, folderName }) => [scriptId, numbers.get(folderName) ?? 0]))
}

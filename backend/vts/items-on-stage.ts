import type { AnswerOf, DataOf } from './requests.ts'
import type { Session } from './session.ts'

/** Gives only what is asked for: spots, instances or files. */
export function listItems(
  session: Session,
  wanted: Partial<DataOf<'ItemListRequest'>>,
): Promise<AnswerOf<'ItemListRequest'>> {
  return session.request('ItemListRequest', {
    includeAvailableSpots: false,
    includeItemInstancesInScene: false,
    includeAvailableItemFiles: false,
    ...wanted,
  })
}

/** Gives how many items go, whoever has loaded them. */
export async function unloadItems(session: Session, which: Partial<DataOf<'ItemUnloadRequest'>>): Promise<number> {
  const { unloadedItems } = await session.request('ItemUnloadRequest', {
    unloadAllInScene: false,
    unloadAllLoadedByThisPlugin: false,
    allowUnloadingItemsLoadedByUserOrOtherPlugins: true,
    instanceIDs: [],
    fileNames: [],
    ...which,
  })
  return unloadedItems.length
}

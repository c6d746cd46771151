import { delay } from '../../shared/async/time-limit.ts'
import { VtsRefusal } from './errors.ts'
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

/**
 * Gives the ids of the items that go, whoever has loaded them. VTube Studio keeps an item for some seconds after it was
 * loaded, and refuses as it does while a window is open there. So it is asked again for as long as `patience` says.
 */
export async function unloadItems(
  session: Session,
  which: Partial<DataOf<'ItemUnloadRequest'>>,
  patience: number,
): Promise<readonly string[]> {
  const began = Date.now()
  for (;;) {
    try {
      return await unload(session, which)
    } catch (error) {
      if (!(error instanceof VtsRefusal && error.errorID === cannotUnloadNow)) throw error
      const { canLoadItemsRightNow } = await listItems(session, {})
      const isOver = Date.now() + pause - began > (canLoadItemsRightNow ? patience : Math.min(patience, windowPatience))
      if (isOver) throw error
    }
    await delay(pause)
  }
}
const cannotUnloadNow = 800
const pause = 500
/** Whoever has a window open should soon hear that it is in the way. */
export const windowPatience = 3000

async function unload(session: Session, which: Partial<DataOf<'ItemUnloadRequest'>>): Promise<readonly string[]> {
  const { unloadedItems } = await session.request('ItemUnloadRequest', {
    unloadAllInScene: false,
    unloadAllLoadedByThisPlugin: false,
    allowUnloadingItemsLoadedByUserOrOtherPlugins: true,
    instanceIDs: [],
    fileNames: [],
    ...which,
  })
  return unloadedItems.map(({ instanceID }) => instanceID)
}

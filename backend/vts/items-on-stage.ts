import { delay } from '../../shared/async/time-limit.ts'
import { VtsRefusal } from './errors.ts'
import type { AnswerOf, DataOf } from './requests.ts'
import type { Session } from './session.ts'

/** Asks VTube Studio for its items. The lists are empty unless `wanted` asks for spots, instances or files. */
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
 * Unloads items, whoever has loaded them, and returns their ids. VTube Studio refuses this for some seconds after an
 * item was loaded, and while one of its windows is open: retries for `retryMs` milliseconds.
 */
export async function unloadItems(
  session: Session,
  which: Partial<DataOf<'ItemUnloadRequest'>>,
  retryMs: number,
): Promise<readonly string[]> {
  const began = Date.now()
  for (;;) {
    try {
      return await unload(session, which)
    } catch (error) {
      if (!(error instanceof VtsRefusal && error.errorID === cannotUnloadNow)) throw error
      const { canLoadItemsRightNow } = await listItems(session, {})
      const isOver =
        Date.now() + retryDelayMs - began > (canLoadItemsRightNow ? retryMs : Math.min(retryMs, windowRetryMs))
      if (isOver) throw error
    }
    await delay(retryDelayMs)
  }
}
const cannotUnloadNow = 800
const retryDelayMs = 500
/** With a window open in VTube Studio, retries end after this time, so that the user soon hears about it. */
export const windowRetryMs = 3000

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

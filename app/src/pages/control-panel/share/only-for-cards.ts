import { isRecord, recordOf, recordsIn, type UnknownRecord, valuesIn } from '../../../../../shared/records.ts'

/** The members of a tab's manifest that can mention cards which aren't shared. */
interface CardRecords {
  readonly config?: unknown
  readonly folders?: unknown
  readonly resourceConfigs?: unknown
}

/**
 * Keeps only the entries for the given cards and folders. Names, shortcuts and positions of other cards must not be
 * shared.
 */
export function onlyForCards(
  { config, folders, resourceConfigs }: CardRecords,
  ids: ReadonlySet<string>,
): Required<CardRecords> {
  // Some keys have a prefix before the card's id, such as `load:`
  const isOfCard = (key: unknown) => ids.has(String(key).slice(String(key).lastIndexOf(':') + 1))
  const withOwnMembers = (folder: UnknownRecord) =>
    Array.isArray(folder.members) ? { ...folder, members: folder.members.filter(isOfCard) } : folder
  const chosen = (value: unknown) => recordsIn(value).filter(({ id }) => ids.has(String(id)))
  const { items, sortOrder, ...data } = recordOf(recordOf(config).data)
  const own = {
    items: Object.fromEntries(Object.entries(recordOf(items)).filter(([key]) => isOfCard(key))),
    folders: chosen(data.folders),
    sortOrder: valuesIn(sortOrder).filter(isOfCard),
  }
  return {
    config: isRecord(config) ? { ...config, data: own } : config,
    folders: chosen(folders).map(withOwnMembers),
    resourceConfigs: recordsIn(resourceConfigs).map(one =>
      isRecord(one.data) ? { ...one, data: withOwnMembers(one.data) } : one,
    ),
  }
}

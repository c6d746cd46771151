import { isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../shared/records.ts'

/** The members of a tab's manifest that can speak of cards which stay at home. */
interface AboutCards {
  readonly config?: unknown
  readonly folders?: unknown
  readonly resourceConfigs?: unknown
}

/** What a manifest says of these cards and folders. Names, keys and places of all others are nobody else's affair. */
export function ofCards(
  { config, folders, resourceConfigs }: AboutCards,
  ids: ReadonlySet<string>,
): Required<AboutCards> {
  // Some keys have words before the card's id, such as `load:`
  const isOfCard = (key: unknown) => ids.has(String(key).slice(String(key).lastIndexOf(':') + 1))
  const withOwnMembers = (folder: UnknownRecord) =>
    Array.isArray(folder.members) ? { ...folder, members: folder.members.filter(isOfCard) } : folder
  const chosen = (value: unknown) => recordsIn(value).filter(({ id }) => ids.has(String(id)))
  const { items, sortOrder, ...data } = recordOf(recordOf(config).data)
  const own = {
    items: Object.fromEntries(Object.entries(recordOf(items)).filter(([key]) => isOfCard(key))),
    folders: chosen(data.folders),
    sortOrder: (Array.isArray(sortOrder) ? sortOrder : []).filter(isOfCard),
  }
  return {
    config: isRecord(config) ? { ...config, data: own } : config,
    folders: chosen(folders).map(withOwnMembers),
    resourceConfigs: recordsIn(resourceConfigs).map(one =>
      isRecord(one.data) ? { ...one, data: withOwnMembers(one.data) } : one,
    ),
  }
}

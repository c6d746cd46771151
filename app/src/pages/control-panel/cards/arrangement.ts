import type { Folder } from '../folder-store.ts'

export interface CardsToArrange<Card> {
  /** In the order in which they are to stand. */
  readonly cards: readonly Card[]
  readonly idOf: (card: Card) => string
  readonly folders: readonly Folder[]
  /** Card ids in the folder's own order; may name cards that are gone. */
  readonly membersOf: (folderId: string) => readonly string[]
  readonly isFavorite: (card: Card) => boolean
  readonly isFavoriteFolder: (folder: Folder) => boolean
  readonly openFolderId: string | null
  /** Favourite folders also keep their place among the folders. */
  readonly repeatsFavoriteFolders: boolean
  /** An open folder takes the place of everything else. */
  readonly opensAlone: boolean
}

/** Which cards stand in which section. A card that folders refer to stands among the others all the same. */
export interface Arrangement<Card> {
  readonly favoriteFolders: readonly Folder[]
  readonly favorites: readonly Card[]
  readonly folders: readonly Folder[]
  /** Those outside, or those inside the folder that is open. */
  readonly main:
    | {
        readonly kind: 'assets'
        readonly cards: readonly Card[]
        readonly foldersOf: (card: Card) => readonly Folder[]
      }
    | { readonly kind: 'folder'; readonly folder: Folder; readonly cards: readonly Card[] }
}

export function arrange<Card>(given: CardsToArrange<Card>): Arrangement<Card> {
  const { cards, folders, isFavorite, isFavoriteFolder, repeatsFavoriteFolders } = given
  const inside = openFolder(given)
  if (inside && given.opensAlone) return { favoriteFolders: [], favorites: [], folders: [], main: inside }
  return {
    favoriteFolders: folders.filter(isFavoriteFolder),
    favorites: cards.filter(isFavorite),
    folders: folders.filter(folder => repeatsFavoriteFolders || !isFavoriteFolder(folder)),
    main: inside ?? {
      kind: 'assets',
      cards: cards.filter(card => !isFavorite(card)),
      foldersOf: folderFinder(given),
    },
  }
}

/** A folder that is gone counts as closed, or nothing would lead back out of it. */
function openFolder<Card>({ cards, idOf, folders, membersOf, openFolderId }: CardsToArrange<Card>) {
  const folder = folders.find(({ id }) => id === openFolderId)
  if (!folder) return null
  const byId = new Map(cards.map(card => [idOf(card), card]))
  const members = [...new Set(membersOf(folder.id))].flatMap(id => byId.get(id) ?? [])
  return { kind: 'folder', folder, cards: members } as const
}

function folderFinder<Card>({ idOf, folders, membersOf }: CardsToArrange<Card>) {
  const found = new Map<string, Folder[]>()
  for (const folder of folders) {
    for (const id of new Set(membersOf(folder.id))) found.set(id, [...(found.get(id) ?? []), folder])
  }
  return (card: Card): readonly Folder[] => found.get(idOf(card)) ?? []
}

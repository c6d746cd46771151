import type { Folder } from '../folder-store.ts'

export interface CardsToArrange<Card> {
  /** Cards in display order. */
  readonly cards: readonly Card[]
  readonly idOf: (card: Card) => string
  readonly folders: readonly Folder[]
  /** Returns the ids of a folder's cards in the folder's order. Some of the cards may no longer exist. */
  readonly membersOf: (folderId: string) => readonly string[]
  readonly isFavorite: (card: Card) => boolean
  readonly isFavoriteFolder: (folder: Folder) => boolean
  readonly openFolderId: string | null
  /** Shows favourite folders among the other folders, too. */
  readonly repeatsFavoriteFolders: boolean
  /** Hides all other sections while a folder is open. */
  readonly opensAlone: boolean
}

/** The sections of a tab and their cards. Cards in folders are also among the main cards. */
export interface Arrangement<Card> {
  readonly favoriteFolders: readonly Folder[]
  readonly favorites: readonly Card[]
  readonly folders: readonly Folder[]
  /** All cards that aren't favourites, or the cards of the open folder. */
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

/** Returns the open folder with its cards. Null if the folder no longer exists: the user couldn't leave it. */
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

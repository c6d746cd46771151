/*
 * Checks how `arrange` spreads three cards and three folders over the sections of a tab, first
 * with no folder open and then inside one. Cards are plain strings that serve as their own ids.
 */
import { expect, test } from 'vitest'
import type { Folder } from '../folder-store.ts'
import { arrange } from './arrangement.ts'

const folders: Folder[] = ['stage', 'party', 'starred'].map((id, order) => ({ id, name: id, order }))
/**
 * `stage` names a card that doesn't exist and lists `cup` twice, to cover both kinds of leftovers.
 */
const members: Record<string, string[]> = { stage: ['cup', 'gone', 'hat', 'cup'], party: ['hat', 'fan'], starred: [] }

const arranged = (openFolderId: string | null, repeatsFavoriteFolders = false) =>
  arrange({
    cards: ['fan', 'hat', 'cup'],
    idOf: card => card,
    folders,
    membersOf: id => members[id] ?? [],
    isFavorite: card => card === 'fan',
    isFavoriteFolder: ({ id }) => id === 'starred',
    openFolderId,
    repeatsFavoriteFolders,
    opensAlone: false,
  })

test('favourites leave the other sections, and folders only refer to cards', () => {
  const { favoriteFolders, favorites, folders: others, main } = arranged(null)
  expect([favoriteFolders, others].map(list => list.map(({ id }) => id))).toEqual([['starred'], ['stage', 'party']])
  expect(favorites).toEqual(['fan'])
  // Narrows the type too: `foldersOf` exists only on the `assets` kind.
  if (main.kind !== 'assets') throw new Error(main.kind)
  expect(main.cards).toEqual(['hat', 'cup'])
  expect(main.foldersOf('hat').map(({ id }) => id)).toEqual(['stage', 'party'])
  expect(main.foldersOf('cup').map(({ id }) => id)).toEqual(['stage'])
  expect(arranged(null, true).folders).toHaveLength(3)
})

test('an open folder shows its own order, favourites among them, without cards that are gone', () => {
  // The tab's order would be `fan`, `hat`.
  expect(arranged('party').main).toMatchObject({ kind: 'folder', cards: ['hat', 'fan'] })
  // The first `cup` sets the position, and the repeated one is dropped.
  expect(arranged('stage').main).toMatchObject({ kind: 'folder', cards: ['cup', 'hat'] })
  // An unknown folder id falls back to the normal view.
  expect(arranged('deleted').main.kind).toBe('assets')
})

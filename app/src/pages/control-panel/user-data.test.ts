/*
 * Checks how the users' additions to cards are stored, sorted, exported and imported. The tests
 * call `cpUserData` and `CPResourceCatalog`, then look at the shared state of `cpStateStore`,
 * which is blank again before each test.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { blankState } from '../../services/cp-state.ts'
import { cpStateStore } from '../../services/cp-state-store.ts'
import { CPResourceCatalog, cpUserData } from './user-data.ts'

// All tests change the same state object, so its members are replaced rather than the object
// itself. Saving is stubbed, so that a change ends in memory.
beforeEach(() => {
  Object.assign(cpStateStore.state, blankState())
  vi.spyOn(cpStateStore, 'saveTabs').mockImplementation(() => {})
})

const itemsOf = () => cpStateStore.getTab('items').items

// Clearing the alias must leave the favourite alone. Only when that goes as well is `hat` removed,
// instead of staying behind as an empty object.
test('the entry of a card is deleted with its last member', () => {
  cpUserData.setAlias('items', 'hat', 'Hat')
  cpUserData.toggleFavorite('items', 'hat')
  cpUserData.setAlias('items', 'hat', '')
  expect(itemsOf()).toEqual({ hat: { favorite: true } })
  cpUserData.toggleFavorite('items', 'hat')
  expect(itemsOf()).toEqual({})
})

// Null, an empty string and false don't keep an entry alive, but 0 does, since it is a real
// position. A null that stands beside a counting value is stored with it.
test.each([
  ['a shortcut that was taken away', { shortcut: null }, undefined],
  ['a number, also 0', { order: 0 }, { order: 0 }],
  ['null beside something that counts', { shortcut: null, alias: 'Hat' }, { shortcut: null, alias: 'Hat' }],
])('settings: %s', (_case, patch, kept) => {
  cpUserData.setMeta('items', 'hat', patch)
  expect(itemsOf().hat).toEqual(kept)
})

test('damaged members of a record count as empty, so that the tab shows its cards', () => {
  Object.assign(cpStateStore.state.tabs, { items: { items: 'none', sortOrder: {} } })
  expect(cpUserData.sortItems('items', ['a', 'b'], card => card)).toEqual(['a', 'b'])
  cpUserData.toggleFavorite('items', 'a')
  expect(itemsOf()).toEqual({ a: { favorite: true } })
})

test('cards come as favourites, in the order of the user, then as they are, and built-in ones last', () => {
  cpUserData.setSortOrder('items', ['c', 'builtin-placed', 'f2'])
  cpUserData.toggleFavorite('items', 'f1')
  cpUserData.toggleFavorite('items', 'f2')
  const cards = ['a', 'builtin', 'f1', 'b', 'builtin-placed', 'c', 'f2']
  const isBuiltin = (card: string) => card.startsWith('builtin')
  // `f2` leads `f1` because only `f2` has a place in the user's order. `builtin-placed` has one
  // too, so it stays ahead of `a` and `b`, while `builtin` goes to the end.
  const order = CPResourceCatalog.sortItems('items', cards as never[], card => card, { isBuiltin })
  expect(order).toEqual(['f2', 'f1', 'c', 'builtin-placed', 'a', 'b', 'builtin'])
  // Without the built-in rule, `builtin` keeps its given place between `a` and `b`, which makes it
  // the last but one.
  expect(cpUserData.sortItems('items', cards, card => card).at(-2)).toBe('builtin')
})

describe('importing a tab configuration', () => {
  test('adds what is new and leaves what the user has', () => {
    cpStateStore.state.tabs.items = {
      items: { hat: { alias: 'Mine' } },
      folders: [{ id: 'f_1', name: 'Stage', order: 0 }],
      sortOrder: ['hat'],
    }
    // `hat` exists, so nothing of the imported entry is merged into it. ` cup ` is trimmed, and
    // the blank id is dropped. ` STAGE ` and the second `party` repeat names that are taken,
    // regardless of case.
    cpUserData.importTab('items', {
      type: 'tab_config',
      tabId: 'items',
      data: {
        items: { hat: { alias: 'Theirs', favorite: true }, ' cup ': { favorite: true }, ' ': {} },
        folders: [{ id: 'f_2', name: ' STAGE ' }, { id: 'f_1', name: 'Party' }, { name: 'party' }],
        sortOrder: ['cup', 'hat'],
      },
    })
    const { data } = cpUserData.exportTab('items')
    expect(data.items).toEqual({ hat: { alias: 'Mine' }, cup: { favorite: true } })
    expect(data.sortOrder).toEqual(['hat', 'cup'])
    expect(data.folders.map(({ name, order }) => [name, order])).toEqual([
      ['Stage', 0],
      ['Party', 1],
    ])
    // The imported `Party` came with `f_1`, which `Stage` already uses, so it must have got a new
    // id.
    expect(new Set(data.folders.map(folder => folder.id)).size).toBe(2)
  })

  test('refuses the configuration of another tab', () => {
    const configuration = { ...cpUserData.exportTab('models'), data: { items: { a: { favorite: true } } } }
    expect(() => cpUserData.importTab('items', configuration)).toThrow('配置格式不匹配')
    expect(itemsOf()).toEqual({})
  })
})

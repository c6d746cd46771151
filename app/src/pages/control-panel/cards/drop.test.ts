/*
 * Checks the decision and the storing of a drop apart from any page. The table feeds pairs of
 * cards to `dropBetween`, and the last test sends two moves through `applyDrop` and reads the
 * stored order back.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CPFolderStore } from '../folder-store.ts'
import { cpUserData } from '../user-data.ts'
import { applyDrop, type CardSpot, dropBetween } from './drop.ts'

beforeEach(() => {
  // Both tests share one store, so each starts from a blank state, and the spies keep saving from
  // doing anything.
  Object.assign(cpStateStore.state, blankState())
  vi.spyOn(cpStateStore, 'saveTabs').mockImplementation(() => {})
  vi.spyOn(cpStateStore, 'setFolderState').mockImplementation(() => {})
})

const hat: CardSpot = { kind: 'item', id: 'hat', isInside: false }
const cup: CardSpot = { ...hat, id: 'cup' }
const stage: CardSpot = { ...hat, kind: 'folder', id: 'stage' }
const party: CardSpot = { ...stage, id: 'party' }
const inside = (spot: CardSpot): CardSpot => ({ ...spot, isInside: true })

test.each([
  [hat, cup, false, 'reorder'],
  [hat, hat, false, null],
  [hat, stage, false, 'put-into-folder'],
  [stage, party, true, 'reorder-folders'],
  [stage, stage, false, null],
  [stage, hat, false, null],
  [inside(hat), inside(cup), true, 'reorder-members'],
  [hat, inside(cup), true, null],
  [hat, cup, true, null],
])('%o on %o', (card, target, hasOpenFolder, drop) => {
  expect(dropBetween(card, target, hasOpenFolder)).toBe(drop)
})

test('a new order keeps the places of cards that are not shown', () => {
  cpUserData.setSortOrder('items', ['other-model', 'd', 'a'])
  const place = { tabId: 'items', folderStore: new CPFolderStore('items'), folderKey: '__global__', openFolderId: null }
  // The repeated 'a' counts once, so a, b, c, d becomes b, c, a, d, and 'other-model', which isn't
  // shown, goes to the end.
  applyDrop('reorder', 'a', 'c', { ...place, shownIds: ['a', 'b', 'c', 'd', 'a'] })
  expect(cpUserData.getSortOrder('items')).toEqual(['b', 'c', 'a', 'd', 'other-model'])
  // The target isn't among the shown cards, and still no stored id may be lost or doubled.
  applyDrop('reorder', 'a', 'gone', { ...place, shownIds: ['a', 'b'] })
  expect(cpUserData.getSortOrder('items')).toHaveLength(5)
})

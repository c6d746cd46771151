/*
 * Checks the arithmetic behind moves in the workflow list with a small fixed order, without a
 * store or a page. Drops go through `moveOf` and single steps through `moveBy`.
 */
import { expect, test } from 'vitest'
import { type DropPosition, type ListEntry, moveBy, moveOf } from './list-moves.ts'

/**
 * Root entries have a type prefix, members of a folder are bare ids. Folder g is empty, as is any
 * unknown one.
 */
const orders = {
  root: ['script:a', 'folder:f', 'script:b', 'folder:g'],
  membersOf: (folderId: string) => (folderId === 'f' ? ['c', 'd'] : []),
}

const a: ListEntry = { type: 'script', id: 'a', folderId: null }
const c: ListEntry = { type: 'script', id: 'c', folderId: 'f' }
const f: ListEntry = { type: 'folder', id: 'f' }

// Expected indexes count the order without the moved entry. For folder f behind g, the rest is a,
// b, g: g is at 2, so the result is 3. A null index means the end.
test.each<[string, ListEntry, DropPosition, unknown]>([
  ['before another', a, { at: 'script', id: 'b', folderId: null, side: 'before' }, { folderId: null, index: 1 }],
  ['behind another', a, { at: 'script', id: 'b', folderId: null, side: 'after' }, { folderId: null, index: 2 }],
  [
    'among the members of a folder',
    a,
    { at: 'script', id: 'd', folderId: 'f', side: 'before' },
    { folderId: 'f', index: 1 },
  ],
  [
    'to another place in its folder',
    c,
    { at: 'script', id: 'd', folderId: 'f', side: 'after' },
    { folderId: 'f', index: 1 },
  ],
  ['into a folder', a, { at: 'folder-head', id: 'g', side: 'before' }, { folderId: 'g', index: null }],
  ['into its own folder', c, { at: 'folder-body', id: 'f' }, null],
  ['out of its folder', c, { at: 'background' }, { folderId: null, index: null }],
  ['onto itself', a, { at: 'script', id: 'a', folderId: null, side: 'after' }, null],
  ['folder behind folder', f, { at: 'folder-head', id: 'g', side: 'after' }, { folderId: null, index: 3 }],
  ['folder into folder', f, { at: 'folder-body', id: 'g' }, null],
  ['folder onto a workflow', f, { at: 'script', id: 'b', folderId: null, side: 'after' }, null],
])('drops a workflow or folder %s', (_where, entry, position, expected) => {
  expect(moveOf(entry, position, orders)).toEqual(expected)
})

test('one step up or down ends at the ends', () => {
  expect(moveBy(f, -1, orders)).toEqual({ folderId: null, index: 0 })
  expect(moveBy(c, 1, orders)).toEqual({ folderId: 'f', index: 1 })
  // The first two are already at the top. The unknown id is found at -1, and a step of 1 from
  // there would reach index 0, so it must be turned down explicitly.
  expect([moveBy(a, -1, orders), moveBy(c, -1, orders), moveBy({ ...c, id: 'gone' }, 1, orders)]).toEqual([
    null,
    null,
    null,
  ])
})

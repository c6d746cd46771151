/*
 * Tests how stored sidebar layouts are cleaned up, folded, and rearranged. Most tests turn a
 * layout into a short line with `sketch` and compare that, so ids of dividers only matter where a
 * test names them. Functions that change a layout return null when there is nothing to change,
 * which `sketch` shows as 'nothing'.
 */
import { expect, test } from 'vitest'
import type { TabId } from '../panel.ts'
import {
  defaultNavLayout,
  fallbackVisibleTabId,
  isFormerDefault,
  type NavLayout,
  normalizeNavLayout,
  visibleNavEntries,
  withEntryMoved,
  withGroupOpened,
  withSeparatorToggled,
} from './nav-layout.ts'

const tabs = [
  'expressions',
  'models',
  'modelStyles',
  'items',
  'postfx',
  'backgrounds',
  'cameras',
  'livePresets',
  'workflow',
  'settings',
] as const satisfies readonly TabId[]

const layout = defaultNavLayout(tabs)

/** Tabs by name, dividers as `|`, or `>` for a folded group. */
function sketch(entries: NavLayout | null): string {
  const signs = entries?.map(entry => (entry.type === 'tab' ? entry.id : entry.collapsed ? '>' : '|'))
  return signs?.join(' ') ?? 'nothing'
}

// The second argument of `normalizeNavLayout` lists the known tabs. A value that isn't a list
// gives the default order, cut down to these tabs. In a list, unknown entries are dropped and a
// repeated tab keeps its first place.
test.each<[string, unknown, string]>([
  ['no list', { items: 'models' }, '| models items |'],
  ['plain names, unknown tabs and some that stand twice', ['items', 'gone', 'items', 'models'], 'items models'],
  ['no objects and unknown types', [null, 7, { type: 'page', id: 'items' }, 'models', 'items'], 'models items'],
  [
    'dividers, folded only by a real true',
    [{ type: 'separator', id: 'a', collapsed: 'true' }, 'items', { type: 'separator', id: 'b', collapsed: true }],
    '| items > models',
  ],
])('a stored layout may hold %s', (_case, stored, expected) => {
  expect(sketch(normalizeNavLayout(stored, ['models', 'items']))).toBe(expected)
})

test('names of dividers are made safe for the markup', () => {
  // The first name loses its space and quotes. The last has nothing left after that, so it is
  // named after its place, 2.
  const ids = ['a "b"', '', '"'].map(id => ({ type: 'separator', id }))
  expect(normalizeNavLayout(ids, []).map(({ id }) => id)).toEqual([
    'ab',
    expect.stringMatching(/^separator-1-\d+$/),
    'separator-2',
  ])
})

test('a tab that came later stands before the settings', () => {
  // 'cameras' isn't in the stored list. It goes directly before 'settings', even though 'settings'
  // isn't last here.
  expect(sketch(normalizeNavLayout(['models', 'settings', 'items'], ['models', 'items', 'cameras', 'settings']))).toBe(
    'models cameras settings items',
  )
})

test('only who never changed a former order gets the present one', () => {
  const former = 'expressions,livePresets,models,|,items,postfx,backgrounds,cameras,workflow,|,modelStyles,settings'
  const stored = former.split(',').map((id, place) => (id === '|' ? { type: 'separator', id: `s${place}` } : id))
  expect(isFormerDefault(normalizeNavLayout(stored, tabs))).toBe(true)
  // The same entries in another order count as the user's own choice.
  expect(isFormerDefault(normalizeNavLayout(stored.toReversed(), tabs))).toBe(false)
  expect(isFormerDefault(layout)).toBe(false)
})

test('a folded group hides its tabs, and the nearest one above takes over', () => {
  const folded = withSeparatorToggled(layout, 'primary-separator') ?? []
  // The folded divider itself stays visible, so that the group can be opened again. Hiding stops
  // at the next divider, so 'settings' remains.
  expect(sketch(visibleNavEntries(folded))).toBe('expressions livePresets modelStyles > | settings')
  // 'modelStyles' is the last tab before the folded divider.
  expect(fallbackVisibleTabId(folded, 'primary-separator')).toBe('modelStyles')
  expect(sketch(withGroupOpened(folded, 'items'))).toBe(sketch(layout))
  // The group of 'settings' isn't folded, so there is nothing to open.
  expect(sketch(withGroupOpened(folded, 'settings'))).toBe('nothing')
  const allFolded = [{ type: 'separator', id: 'a', collapsed: true }, 'models', 'expressions']
  // No tab stands above this divider, so the answer is 'expressions', although 'models' comes
  // first in the list.
  expect(fallbackVisibleTabId(normalizeNavLayout(allFolded, ['models', 'expressions']), 'a')).toBe('expressions')
})

// Entries are named by type and id, since tabs and dividers can both be moved and be targets. A
// move onto itself or to an unknown target changes nothing.
test.each([
  ['tab:items', 'tab:expressions', 'before', 'items expressions |'],
  ['tab:expressions', 'separator:a', 'after', 'items | expressions'],
  ['tab:items', 'tab:items', 'after', 'nothing'],
  ['tab:items', 'tab:gone', 'after', 'nothing'],
] as const)('%s goes to %s (%s)', (moved, target, position, expected) => {
  // Starts as 'expressions items |'.
  const small = normalizeNavLayout(['expressions', 'items', { type: 'separator', id: 'a' }], ['expressions', 'items'])
  expect(sketch(withEntryMoved(small, moved, target, position))).toBe(expected)
})

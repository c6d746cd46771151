/*
 * Checks the rules of the sidebar layout: repairing stored values, folding groups, finding a page
 * to show, and moving entries. Most tests start from the default layout and compare short text
 * outlines, in which the order of pages and the state of each divider can be read at once. The
 * layout functions return new layouts, or null when nothing changes, so results can be passed from
 * one call to the next.
 */
import { expect, test } from 'vitest'
import { navDefaults, type PageId } from '../../js/page-definitions.ts'
import {
  isInCollapsedGroup,
  type NavLayout as Layout,
  nearestVisibleId,
  normalizeNavLayout,
  visibleNavEntries,
  withEntryMoved,
  withGroupExpanded,
  withSeparatorToggled,
} from './nav-layout.ts'

type NavLayout = Layout<PageId>

const everyPage = () => true
const standard = 'models live-presets store | artwork tutorial douyin free-models | global-shop settings'

const layoutOf = (raw: unknown) => normalizeNavLayout(raw, navDefaults)

/** Returns pages by id, dividers as `|`, and collapsed ones as `+`. */
function outline(layout: NavLayout | null): string {
  // Null gives an empty string, which the tests below use to expect that nothing changed.
  return (layout ?? []).map(entry => (entry.type !== 'separator' ? entry.id : entry.collapsed ? '+' : '|')).join(' ')
}

function folded(...separatorIds: string[]): NavLayout {
  // Starts from the default layout and toggles each divider in turn. An unknown id leaves an empty
  // layout, so a misspelt one can't pass as an unfolded sidebar.
  return separatorIds.reduce<NavLayout>((layout, id) => withSeparatorToggled(layout, id) ?? [], layoutOf(null))
}

// Values that aren't arrays fall back to the default layout. An empty array counts as a stored
// layout, so it gets every page but no divider. Missing pages go in front of `settings` once that
// is present, which is why they precede it even when it was stored first. Only `collapsed: true`
// folds a divider, so 1 leaves it open.
test.each([
  ['nothing', undefined, standard],
  ['a record', { type: 'page' }, standard],
  ['a number', 7, standard],
  ['an empty list', [], 'models live-presets store free-models tutorial douyin artwork global-shop settings'],
  [
    'strange, unknown and repeated entries',
    ['tutorial', null, 4, ['models'], 'nowhere', { type: 'page', id: 'tutorial' }, { type: 'page', id: '__proto__' }],
    'tutorial models live-presets store free-models douyin artwork global-shop settings',
  ],
  [
    'settings first, a divider folded by something other than true',
    [
      { type: 'page', id: 'settings' },
      { type: 'separator', id: 'a', collapsed: 1 },
    ],
    'models live-presets store free-models tutorial douyin artwork global-shop settings |',
  ],
])('a stored sidebar layout with %s becomes a valid one', (_name, stored, expected) => {
  expect(outline(layoutOf(stored))).toBe(expected)
})

test('cleans the ids of dividers, so that they are safe as names', () => {
  const layout = layoutOf([
    { type: 'separator', id: 'my line!' },
    { type: 'separator', id: '"><!' },
  ])
  // The second id loses all its characters and is named after its position, 1. The slice cuts off
  // the pages that were added behind the dividers.
  expect(layout.slice(0, 2).map(entry => entry.id)).toEqual(['myline', 'separator-1'])
})

test('folding a divider of the sidebar hides only the pages below it', () => {
  const layout = folded('primary-separator')
  // The folded divider itself stays, since it is needed to unfold the group. `settings` belongs to
  // the next divider, and `models` stands above the first one, so neither is folded.
  expect(outline(visibleNavEntries(layout, everyPage))).toBe('models live-presets store + | global-shop settings')
  expect(isInCollapsedGroup(layout, 'tutorial')).toBe(true)
  expect(isInCollapsedGroup(layout, 'settings')).toBe(false)
  expect(isInCollapsedGroup(layout, 'models')).toBe(false)
})

// Each row gives the layout, the folded divider, the pages that the edition hides, and the page to
// open. In the third row both groups are folded, so the search upwards skips from the second
// divider past the whole first group to `store`. In the last row the divider is at index 0 with
// nothing above it, and `models` is folded, so `tutorial` is the first page left.
test.each<[string, NavLayout, string, readonly PageId[], PageId]>([
  ['the nearest page above the divider', folded('settings-separator'), 'settings-separator', [], 'free-models'],
  [
    'one that the edition shows',
    folded('settings-separator'),
    'settings-separator',
    ['free-models', 'douyin'],
    'tutorial',
  ],
  ['one that is not folded away', folded('primary-separator', 'settings-separator'), 'settings-separator', [], 'store'],
  [
    'the first visible page when none is above',
    layoutOf([{ type: 'separator', id: 'top', collapsed: true }, 'models', { type: 'separator', id: 'b' }, 'tutorial']),
    'top',
    [],
    'tutorial',
  ],
])('folding away the current page opens %s', (_name, layout, separator, hidden, expected) => {
  expect(nearestVisibleId(layout, separator, id => !hidden.includes(id))).toBe(expected)
})

test('folding away the last visible page opens no other', () => {
  // Dividers are still visible here, but they are no pages and can't be opened.
  expect(nearestVisibleId(layoutOf(null), 'settings-separator', () => false)).toBeUndefined()
})

test('opening a page unfolds its group in the sidebar, once', () => {
  const opened = withGroupExpanded(folded('primary-separator'), 'tutorial')
  expect(outline(opened)).toBe(standard)
  // Null because the group is open already: a second toggle would fold it again.
  expect(withGroupExpanded(opened ?? [], 'tutorial')).toBeNull()
})

// Ids have the form `type:id`, so a divider can be a target too: `models` dropped after one
// becomes the first page of its group. An empty outline means null: for an entry dropped on
// itself, an unknown target or an unknown moved entry.
test.each([
  ['page:settings', 'page:models', 'before', `settings ${standard.replace(' settings', '')}`],
  ['page:models', 'separator:primary-separator', 'after', standard.replace('models ', '').replace('|', '| models')],
  ['page:models', 'page:models', 'after', ''],
  ['page:models', 'page:nowhere', 'after', ''],
  ['', 'page:models', 'after', ''],
] as const)('dragging in the sidebar puts %s beside %s (%s)', (moved, target, position, expected) => {
  expect(outline(withEntryMoved(layoutOf(null), moved, target, position))).toBe(expected)
})

test('the sidebar shows every divider, also above pages that the edition leaves out', () => {
  expect(outline(visibleNavEntries(layoutOf(null), id => id === 'models'))).toBe('models | |')
})

test('a page that is missing in the sidebar layout is never folded away', () => {
  const layout = folded('settings-separator').filter(({ id }) => id !== 'tutorial')
  // The page has no position, so no divider counts as being above it, although the last group is
  // folded.
  expect(isInCollapsedGroup(layout, 'tutorial')).toBe(false)
})

test('folding a divider folds the first one if two have the same id', () => {
  // Repeated pages are dropped from a layout, but dividers with the same id are both kept.
  const twins = layoutOf([{ type: 'separator', id: 'a' }, 'models', { type: 'separator', id: 'a' }])
  const start = (layout: NavLayout | null) => outline(layout).split(' ').slice(0, 3).join(' ')
  expect(start(withSeparatorToggled(twins, 'a'))).toBe('+ models |')
  expect(withSeparatorToggled(twins, 'nowhere')).toBeNull()
  // Only the first twin moves. The other keeps its place behind `models`, since the moved entry is
  // taken out by identity and not by id.
  expect(start(withEntryMoved(twins, 'separator:a', 'page:settings', 'after'))).toBe('models | live-presets')
  expect(start(withEntryMoved(twins, 'page:settings', 'separator:a', 'before'))).toBe('settings | models')
})

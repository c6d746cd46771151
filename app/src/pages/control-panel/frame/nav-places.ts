/*
 * Tells the shared sidebar navigation which ids the tabs have and in what order they usually
 * stand, and recognises a layout that still equals one of `formerOrders`.
 */
import type { NavLayout, NavPlaces } from '../../../components/sidebar/nav-layout.ts'
import type { TabId } from '../panel.ts'

export function navPlaces(ids: readonly TabId[]): NavPlaces<TabId> {
  return { type: 'tab', ids, usual }
}

const usual = [
  'expressions',
  'livePresets',
  'modelStyles',
  { type: 'separator', id: 'primary-separator' },
  'models',
  'items',
  'postfx',
  'backgrounds',
  'cameras',
  'workflow',
  { type: 'separator', id: 'advanced-separator' },
  'settings',
]

/** Orders that earlier versions began with. Who never changed them gets the present one. */
const formerOrders = [
  'expressions,livePresets,models,modelStyles,|,items,postfx,backgrounds,cameras,workflow,|,settings',
  'expressions,livePresets,models,|,items,postfx,backgrounds,cameras,workflow,|,modelStyles,settings',
]

export function isFormerDefault(layout: NavLayout<TabId>): boolean {
  // Each divider counts as '|' whatever its id or collapsed state, so folding a group does not
  // make an old order look changed.
  return formerOrders.includes(layout.map(entry => (entry.type === 'separator' ? '|' : entry.id)).join())
}

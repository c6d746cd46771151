/*
 * Supplies the control panel's tab ids and default order to the shared sidebar layout code, and
 * recognises layouts that still equal an earlier default.
 */
import type { NavLayout, NavTargets } from '../../../components/sidebar/nav-layout.ts'
import type { TabId } from '../panel.ts'

export function defaultNavLayout(ids: readonly TabId[]): NavTargets<TabId> {
  return { type: 'tab', ids, defaultLayout }
}

const defaultLayout = [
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

/** Default orders of earlier versions. Users who never changed them get the current default. */
const formerOrders = [
  'expressions,livePresets,models,modelStyles,|,items,postfx,backgrounds,cameras,workflow,|,settings',
  'expressions,livePresets,models,|,items,postfx,backgrounds,cameras,workflow,|,modelStyles,settings',
]

/**
 * Expects a normalised layout. Dividers are reduced to `|`, so their ids and folding are ignored,
 * but one moved, added or absent entry makes the result false.
 */
export function isFormerDefault(layout: NavLayout<TabId>): boolean {
  return formerOrders.includes(layout.map(entry => (entry.type === 'separator' ? '|' : entry.id)).join())
}

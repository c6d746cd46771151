/*
 * Checks that a stored layout is recognised as a former default only if its order matches exactly.
 */
import { expect, test } from 'vitest'
import { normalizeNavLayout } from '../../../components/sidebar/nav-layout.ts'
import type { TabId } from '../panel.ts'
import { defaultNavLayout, isFormerDefault } from './default-nav-layout.ts'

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

test('only who never changed a former order gets the present one', () => {
  const former = 'expressions,livePresets,models,|,items,postfx,backgrounds,cameras,workflow,|,modelStyles,settings'
  // Each divider gets an id from its place, such as `s3` for the first, to show that ids of
  // dividers don't matter.
  const stored = former.split(',').map((id, place) => (id === '|' ? { type: 'separator', id: `s${place}` } : id))
  const isFormer = (raw: unknown) => isFormerDefault(normalizeNavLayout(raw, defaultNavLayout(tabs)))
  // The reversed list has the same entries, so only the order can tell it apart. Null stands for a
  // user without a stored layout.
  expect([stored, stored.toReversed(), null].map(isFormer)).toEqual([true, false, false])
})

/*
 * Checks how a step is shown when its target is found, gone or not yet known, which reason is
 * given for skipping it, and which steps have a fixed length. Raw steps go through
 * `normalizedStep` first, so the tests also cover the defaults that it fills in. A small stub
 * stands in for the catalog.
 */
import { expect, test, vi } from 'vitest'
import { normalizedStep } from '../normalize.ts'
import { stepHasFixedDuration, workflowGetStepDisplay } from './step-display.ts'

/**
 * Found by id alone. The ids 'old' and 'x' are left out on purpose, so steps that point to them
 * have lost their target.
 */
const resources: Readonly<Record<string, { readonly name: string; readonly requiresReload?: boolean }>> = {
  blush: { name: 'Soft blush' },
  beach: { name: 'Beach', requiresReload: true },
}
/**
 * Only the list of 'items' counts as not loaded. A target that isn't found there is not reported
 * as missing, because it may still exist.
 */
const tabs = {
  isListLoaded: (moduleId: string) => moduleId !== 'items',
  isModelLoaded: true,
  hasName: (moduleId: string, name: string) => moduleId === 'expressions' && name === 'Star eyes',
  resolveResource: vi.fn((_module: string, id: string) => resources[id] ?? null),
}

// Each row names only the fields it is about, since `toMatchObject` ignores the rest. The last row
// has a colour that would break out of a CSS declaration; it must fall back to the default
// '#64748b'.
test.each([
  [
    'the name that the resource has now',
    { type: 'expression', targetId: 'blush' },
    { name: 'Soft blush', missing: false, needsReload: false },
  ],
  ['its old name when it is gone', { type: 'expression', targetId: 'old' }, { name: 'Old name', missing: true }],
  ['what the model must take over first', { type: 'background', targetId: 'beach' }, { needsReload: true }],
  ['nothing as gone while its tab has not been read', { type: 'item', moduleId: 'items' }, { missing: false }],
  ['folders that only sort as skipped', { type: 'modelFolder', targetId: 'blush' }, { missing: true }],
  ['waits as always there', { type: 'wait', moduleId: '' }, { name: 'Old name', missing: false, color: '#64748b' }],
  [
    'scenes of packages as there, for they bring all they need',
    { type: 'itemScene', params: { itemSceneConfig: { installReady: true } } },
    { missing: false },
  ],
  ['a type without a look', { type: 'itemScene' }, { icon: '[]', color: '#64748b' }],
  ['a step that came without a look like others of its type', { type: 'camera' }, { icon: '📷', color: '#f59e0b' }],
  ['the look that a step was given', { type: 'camera', uiIcon: '🎬', uiColor: 'teal' }, { icon: '🎬', color: 'teal' }],
  ['no colour that could be more than one', { type: 'itemScene', uiColor: 'red;}*{color:red' }, { color: '#64748b' }],
])('shows %s', (_what, raw, expected) => {
  // `raw` is spread last, so a row can replace any of these defaults, even with an empty
  // `moduleId`.
  const step = normalizedStep({ moduleId: 'expressions', targetName: 'Old name', targetId: 'x', ...raw })
  expect(workflowGetStepDisplay(step, 'expressions', tabs)).toMatchObject(expected)
})

// 'Star eyes' is also a card of the loaded model, 'Halo' isn't; that alone separates the first two
// rows. Without a model the name is not looked at, and for backgrounds neither the name nor the
// model matters.
test.each([
  ['expression', 'expressions', 'Halo', true, 'workflow.notInThisModel'],
  ['expression', 'expressions', 'Star eyes', true, 'workflow.forOtherModel'],
  ['expression', 'expressions', 'Star eyes', false, 'cp.noModelLoaded'],
  ['background', 'backgrounds', 'Star eyes', true, 'workflow.missingResource'],
  ['modelFolder', 'models', 'Star eyes', true, 'workflow.onlySorts'],
])('a lost %s of %s, "%s", says why it is skipped', (type, moduleId, targetName, isModelLoaded, label) => {
  const step = normalizedStep({ type, moduleId, targetName, targetId: 'x' })
  expect(workflowGetStepDisplay(step, '', { ...tabs, isModelLoaded }).skipReason).toMatchObject({ label })
})

// The first two are fixed by their type, the third by the strategy stored in `meta`. A null
// strategy must count as having no settings instead of throwing.
test.each([
  [{ type: 'camera' }, true],
  [{ type: 'physicsWind' }, true],
  [{ type: 'expression', meta: { strategy: { fixedDuration: true } } }, true],
  [{ type: 'expression', meta: { strategy: null } }, false],
])('%o has a fixed length: %s', (raw, isFixed) => {
  expect(stepHasFixedDuration(normalizedStep(raw))).toBe(isFixed)
})

/*
 * Checks how colours chosen on the model styles tab reach the live bridge, and what the tab then
 * reports. Most tests press buttons through `press`, move the fake clock so that pending requests
 * go out, and compare the requests that the fake bridge has recorded. Some use `StyleRecord`,
 * `StyleSync` or `shownState` directly, where the order of answers or a single rule matters. The
 * choices live in the shared `cpStateStore`, so the setup empties it before it creates a tab and
 * loads the catalogue.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { StyleCatalogGroup } from '../../../../bridge/control-panel.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { Panel } from '../panel.ts'
import { CPModelStylesTab } from './model-styles-tab.ts'
import { type StyleChoice, StyleRecord, unchanged } from './style-record.ts'
import { StyleSync } from './style-sync.ts'
import { shownState } from './styles-view.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

/**
 * By default a group is available, has a name of its own and belongs to no standard group. Tests
 * override only what they are about.
 */
const group = (groupID: string, more: Partial<StyleCatalogGroup> = {}): StyleCatalogGroup => ({
  groupID,
  groupName: groupID,
  standardKey: '',
  duplicateName: false,
  available: true,
  count: 1,
  artMeshNames: [groupID],
  ...more,
})
/**
 * These cover the ways a group gets its key. `hair` is addressed as `standard:hair.all`, but
 * `twin` as `custom:twin` in spite of its standard key, because its name is a duplicate. The colon
 * in `a:b` shows whether keys are split and encoded correctly, and `lost` must be left out when
 * all groups are enabled.
 */
const groups = [
  group('hair', { standardKey: 'hair.all' }),
  group('twin', { standardKey: 'eyes.all', duplicateName: true }),
  group('a:b'),
  group('lost', { available: false }),
]
const catalogOf = (id: string) => ({ success: true, model: { id, name: `${id}!` }, groups, standardGroups: [] })
/**
 * The answers to requests that change something wrap the state in `status`, while
 * `cpModelStyleStatus` returns it directly.
 */
const active = { success: true, status: { state: 'active', lastError: '' } }

let tab: CPModelStylesTab

beforeEach(async () => {
  // The clock is faked before the tab exists, so that timers the tab sets are under the test's
  // control too.
  vi.useFakeTimers({ now: 1000 })
  // There is no page here. A lookup that returns null stands for a tab whose elements aren't on
  // screen.
  vi.stubGlobal('document', { getElementById: () => null })
  // The store outlives a single test, and colours left in it would show up in the next test's
  // requests.
  Object.assign(cpStateStore.state, blankState())
  bridge.reset({
    cpModelStyleCatalog: catalogOf('ink'),
    cpModelStyleStatus: { success: true, state: 'active', lastError: '' },
    cpModelStyleSync: active,
    cpModelStyleLayerSync: active,
    cpModelStyleReapply: active,
  })
  tab = new CPModelStylesTab({
    _currentModelId: 'ink',
    currentTab: 'modelStyles',
    getTab: () => undefined,
  } as unknown as Panel)
  // The buttons act on groups of the loaded catalogue, so it has to be there before the first
  // press. The calls are then cleared, so that tests see just their own.
  await tab.refreshCatalog()
  bridge.calls = []
})

afterEach(() => {
  tab.destroy()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Imitates a click with the two lookups that the handler makes: `[data-action]` finds the button,
 * and any other selector finds the card. The card holds the group's key in encoded form. The
 * handler must return true, which means that it has dealt with the click.
 */
function press(action: string, key = '', color = ''): void {
  const card = { dataset: { styleGroup: encodeURIComponent(key) } }
  const button = {
    dataset: { action, color },
    closest: (selector: string) => (selector === '[data-action]' ? button : card),
  }
  expect(tab.handleClick({ target: button } as unknown as MouseEvent)).toBe(true)
}

interface Sent {
  readonly revision: number
  readonly groups: readonly { readonly stateKey: string }[]
  readonly personalOverrideStateKeys?: readonly string[]
}

/** Returns what was sent to the live bridge: the revision, the groups, and those that cover a workflow's colours. */
const sent = () =>
  bridge.calls
    .flatMap(([name, request]) => (name === 'cpModelStyleSync' ? (request as Sent) : []))
    .map(({ revision, groups: entries, personalOverrideStateKeys: onTop = [] }) => [
      revision,
      entries.map(({ stateKey }) => stateKey).join(' '),
      onTop.join(' '),
    ])

// Each request carries the whole state, so the second one still contains `hair`. The last column
// names only the group that was just edited: the older colour isn't raised above a workflow's
// colours again.
test('a colour goes out at once, under its own number, and over that of a workflow', async () => {
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  await vi.advanceTimersByTimeAsync(0)
  press('set-model-style-palette', 'custom:twin', '#5fb7ff')
  await vi.advanceTimersByTimeAsync(0)
  expect(sent()).toEqual([
    [2, 'ink:standard:hair.all', 'ink:standard:hair.all'],
    [3, 'ink:standard:hair.all ink:custom:twin', 'ink:custom:twin'],
  ])
  expect(tab.status?.state).toBe('active')
})

// `updatedAt` decides the order. `a:b` was pressed last, but has no colour after its reset, so it
// must come first and not count as newer than the coloured groups. Those keep the order in which
// they were coloured, also after everything was disabled and enabled again.
test('groups that are enabled all at once hide no colour', async () => {
  press('set-model-style-palette', 'custom:twin', '#5fb7ff')
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  press('reset-model-style-group', 'custom:a:b')
  const inOrder = () => {
    // A new record reads the same store as the tab, so it sees the tab's choices.
    const { groups: entries } = new StyleRecord().snapshot()
    const byAge = entries.toSorted((one, other) => one.updatedAt - other.updatedAt)
    return byAge.map(({ stateKey }) => stateKey).join(' ')
  }
  press('enable-all-model-style-groups')
  expect(inOrder()).toBe('ink:custom:a:b ink:custom:twin ink:standard:hair.all')
  press('disable-all-model-style-groups')
  press('enable-all-model-style-groups')
  expect(inOrder()).toBe('ink:custom:a:b ink:custom:twin ink:standard:hair.all')
})

// Five edits lead to two requests. The first goes out with revision 2 and stays unanswered for a
// second, during which the other edits are merged into one. That one has revision 3, so numbers
// are given to requests and not to edits, and it names both groups as edited meanwhile.
test('while VTube Studio is slow, only the newest colour waits', async () => {
  const answers = Array.from({ length: 9 }, () => Promise.withResolvers<object>())
  bridge.answers.cpModelStyleSync = answers.map(({ promise }) => promise)
  for (const color of ['#ff7a9e', '#ff8a65', '#ffc857', '#58d6a3']) {
    press('set-model-style-palette', 'standard:hair.all', color)
    await vi.advanceTimersByTimeAsync(200)
  }
  press('set-model-style-palette', 'custom:a:b', '#5fb7ff')
  await vi.advanceTimersByTimeAsync(200)
  expect(sent()).toHaveLength(1)
  for (const { resolve } of answers) resolve(active)
  await vi.advanceTimersByTimeAsync(0)
  expect(sent().slice(1)).toEqual([[3, 'ink:standard:hair.all ink:custom:a:b', 'ink:standard:hair.all ink:custom:a:b']])
})

// Requests wait in a queue while the first is unanswered. The first colour of `twin` was chosen
// before the step and must arrive before it. The second was chosen after the step and must not be
// merged into the waiting request, or it would overtake the step.
test('a step of a workflow keeps its place between the edits', async () => {
  const slow = Promise.withResolvers<object>()
  bridge.answers.cpModelStyleSync = [slow.promise, active]
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  await vi.advanceTimersByTimeAsync(0)
  const [resource] = tab.listWorkflowResources()
  press('set-model-style-palette', 'custom:twin', '#ff7a9e')
  await vi.advanceTimersByTimeAsync(0)
  const step = tab.applyModelStyleForWorkflow(resource?.params ?? {})
  press('set-model-style-palette', 'custom:twin', '#5fb7ff')
  await vi.advanceTimersByTimeAsync(0)
  slow.resolve(active)
  await step
  await vi.advanceTimersByTimeAsync(0)
  expect(bridge.calls.map(([name]) => name)).toEqual([
    'cpModelStyleSync',
    'cpModelStyleSync',
    'cpModelStyleLayerSync',
    'cpModelStyleSync',
  ])
})

// The bridge's answers are used up in order, so the first request fails and the one after the
// reset succeeds. That success has to clear the error text as well as the state.
test('a failure is shown until the next success, and sent again with the next edit', async () => {
  bridge.answers.cpModelStyleSync = [{ success: false, error: 'The bridge is gone' }, active]
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  await vi.advanceTimersByTimeAsync(0)
  expect([tab.status?.state, tab.error]).toEqual(['degraded', 'The bridge is gone'])
  press('reset-model-style-group', 'standard:hair.all')
  await vi.advanceTimersByTimeAsync(0)
  expect([tab.status?.state, tab.error]).toEqual(['active', ''])
})

// The request itself keeps failing here, so the state `active` can only come from
// `cpModelStyleStatus`, which the activated tab reads within 2500 ms. The old error must vanish
// with it.
test('a colour that arrives later is not called both applied and failed', async () => {
  bridge.answers.cpModelStyleSync = { success: false, error: 'VTube Studio is busy' }
  tab.onActivate()
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  await vi.advanceTimersByTimeAsync(0)
  expect(tab.error).toBe('VTube Studio is busy')
  await vi.advanceTimersByTimeAsync(2500)
  expect([tab.status?.state, tab.error]).toEqual(['active', ''])
})

// The third state equals the first, which was confirmed. It must still be sent, with the new
// revision 4, because the failed request in between leaves open which state VTube Studio has.
test('a colour that is taken back after a failure gets a number of its own', async () => {
  const record = new StyleRecord()
  const sync = new StyleSync(record, () => {})
  bridge.answers.cpModelStyleSync = [active, { success: false, error: 'VTube Studio is silent' }, active]
  for (const enabled of [false, true, false]) {
    record.choose('ink', group('a:b'), { enabled })
    sync.sendSoon(0, 'ink', 'ink:custom:a:b')
    await vi.advanceTimersByTimeAsync(0)
  }
  expect(sent().map(([revision, groups]) => [revision, groups])).toEqual([
    [2, ''],
    [3, 'ink:custom:a:b'],
    [4, ''],
  ])
})

// Revisions 3 and 5 both carry no groups, and the answer to 3 arrives after 4 was sent. If it made
// the empty state count as the present one, 5 would seem unnecessary and the colour from 4 would
// stay.
test('a late answer does not make an older state count as the present one', async () => {
  const record = new StyleRecord()
  const sync = new StyleSync(record, () => {})
  const late = Promise.withResolvers<object>()
  bridge.answers.cpModelStyleSync = [active, late.promise, active, active]
  const choose = async (enabled: boolean) => {
    record.choose('ink', group('a:b'), { enabled })
    sync.sendSoon(0, 'ink', 'ink:custom:a:b')
    await vi.advanceTimersByTimeAsync(0)
  }
  await choose(true)
  await choose(false)
  record.choose('ink', group('a:b'), { enabled: true })
  await sync.restore('ink', '', true)
  await choose(false)
  late.resolve(active)
  await vi.advanceTimersByTimeAsync(0)
  expect(sent().map(([revision, groups]) => [revision, groups])).toEqual([
    [2, 'ink:custom:a:b'],
    [3, ''],
    [4, 'ink:custom:a:b'],
    [5, ''],
  ])
})

// The first request for a catalogue is still open when the model changes, and its answer comes
// last. It must be dropped, or the groups of `ink` would replace those of `nim`. The press between
// the two catalogues must leave nothing behind: the final request names `nim` alone.
test('groups of the model before never appear beside another one', async () => {
  const late = Promise.withResolvers<object>()
  bridge.answers.cpModelStyleCatalog = [late.promise, catalogOf('nim')]
  const before = tab.refreshCatalog()
  await vi.advanceTimersByTimeAsync(0)
  tab.onModelChanged()
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  await tab.refreshCatalog()
  late.resolve(catalogOf('ink'))
  await before
  expect(tab.catalog?.model.id).toBe('nim')
  press('set-model-style-palette', 'standard:hair.all', '#5fb7ff')
  await vi.advanceTimersByTimeAsync(0)
  expect(sent().at(-1)?.[1]).toBe('nim:standard:hair.all')
})

// The key is encoded inside the id, because its own colons would otherwise look like separators.
// The colour `#ff0000` is stored as `r: 255, g: 0, b: 0`.
test('a group is material for workflows once it is enabled; white leaves the colour to the player', async () => {
  expect(tab.listWorkflowResources()).toEqual([])
  press('set-model-style-palette', 'custom:a:b', '#ff0000')
  const [colored] = tab.listWorkflowResources()
  expect(colored).toMatchObject({ id: 'model-style-group:ink:custom%3Aa%3Ab', name: 'a:b', moduleId: 'modelStyles' })
  expect(colored?.params).toMatchObject({ modelStyleSnapshot: { groups: [{ color: { r: 255, g: 0, b: 0 } }] } })
  press('set-model-style-workflow-inherit-color', 'custom:a:b')
  // Searching the text finds a colour at any depth. `"colorPolicy":` doesn't match `"color":`, so
  // both checks can hold.
  const white = JSON.stringify(tab.listWorkflowResources()[0]?.params)
  expect(white).toContain('"colorPolicy":"inherit"')
  expect(white).not.toContain('"color":')
})

// An id may come from another model or be damaged. `%E0%A4%A` is no valid encoding and makes
// `decodeURIComponent` throw, but the result must be undefined like for the other unknown ids. The
// id of a whole model is resolved even though `nim` isn't loaded.
test.each([
  ['model-style-group:other:custom%3Aa%3Ab', undefined],
  ['model-style-group:ink:%E0%A4%A', undefined],
  ['model-style-group:ink', undefined],
  ['hair', undefined],
  ['model-style:nim', 'cp.modelStyles.workflowResourceName'],
])('the material %s', (id, name) => {
  expect(tab.resolveWorkflowResource(id)?.name).toBe(name)
})

const hidden = { enabled: true, color: '#ff0000', isCovered: true }
const seen = { enabled: true, color: '#00ff00', excludeSceneLighting: true }
// In the second row no colour can be seen: one is covered, one group has no colour set, and one is
// disabled. The bridge's `active` therefore becomes `covered`. In the last row the colour isn't
// enabled for the present model, so waiting for another model is shown as `idle`.
test.each([
  ['of which some are visible', 'active', [hidden, seen], 'active'],
  ['that a colour overlay covers', 'active', [hidden, { enabled: true }, { ...seen, enabled: false }], 'covered'],
  ['that have yet to arrive', 'pending', [hidden], 'pending'],
  ['of other models', 'waiting_model', [{ color: '#ff0000' }], 'idle'],
])('the tab says what viewers see of colours %s', (_which, reported, looks, shown) => {
  // `isCovered` belongs to the card and not to the setting, so it is taken out before the look
  // fills in `unchanged`.
  const cards = looks.map(({ isCovered = false, ...look }: StyleChoice & { isCovered?: boolean }) => {
    return { group: group('hair'), setting: { ...unchanged, ...look }, isCovered, resourceID: null }
  })
  expect(shownState(reported, cards)).toBe(shown)
})

test('a workflow begins with the newest colours, also one that was just being dragged', async () => {
  press('set-model-style-palette', 'standard:hair.all', '#ff7a9e')
  // The promise can't be awaited yet, since the preparation may depend on timers that run only
  // when the clock is moved.
  const preparation = tab.prepareWorkflowStartModelStyles()
  await vi.advanceTimersByTimeAsync(500)
  expect(await preparation).toMatchObject({ success: true })
  // The edit that was still waiting is part of this one request and isn't sent a second time. The
  // request also clears the workflow's layer, so that the workflow starts from the user's own
  // colours.
  expect(bridge.calls).toEqual([
    ['cpModelStyleSync', { revision: 2, groups: [expect.anything()], clearPresetLayer: true, forceApply: true }],
  ])
})

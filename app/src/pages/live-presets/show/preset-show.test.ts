import { beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { sceneSlot } from '../../../../../shared/scene-slot.ts'
import { i18n } from '../../../services/i18n.ts'
import { stage } from '../../../stage/stage.ts'
import { itemOf, listOf } from '../../control-panel/items/fake-items.ts'
import type { CPItemsTab } from '../../control-panel/items/items-tab.ts'
import { ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage } from '../../control-panel/workflow/fake-host.ts'
import { assetOf, presetOf } from '../fake-presets.ts'
import { LivePresetsPage } from '../live-presets-page.ts'
import { clearWorkflowCache } from './preset-workflows.ts'

const concert = presetOf([assetOf('items', 'guitar.png')], { livePresetId: 'concert', title: 'Concert' })
const beach = presetOf([assetOf('items', 'umbrella.png')], { livePresetId: 'beach', title: 'Beach' })

let host: FakeHost
let page: LivePresetsPage
const fitting = { needsCameras: false, answer: true }
let isStatusShown: boolean
/** Texts of the cards. They change only when the page is told to redraw. */
let drawn: readonly string[]

beforeEach(() => {
  host = fakeStage()
  Object.assign(host.cp, { _initialized: true })
  vi.stubGlobal('controlPanelPage', host.cp)
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    [key.split('.').at(-1), ...(typeof given === 'object' ? Object.values(given) : [])].join(' '),
  )
  for (const tab of host.tabs.values()) Object.assign(tab, { readList: async () => {} })
  Object.assign(fitting, { needsCameras: false, answer: true })
  clearWorkflowCache()
  bridge.reset({
    officialLivePresetWorkflow: showOf('guitar.png'),
    cpGetItems: { success: true, items: [], itemsInSceneCount: 0 },
    cpImportAssets: { success: true, results: [], failed: [], skipped: [] },
    cpModelStyleLayerSync: { success: true },
    checkVtsRunning: { success: true, vts_running: true },
  })
  CPPlaybackCleanup.save({ enabled: false, items: false, postfx: false })
  const view = {
    render: () => {
      drawn = marks()
    },
    setLoading: () => {},
    showPreparing: (step: object | null) => {
      isStatusShown = step !== null
    },
    showError: () => {},
    renderStorageInfo: () => {},
    setSyncAvailable: () => {},
  }
  page = new LivePresetsPage(
    () => ({
      view,
      fitting: {
        needsCameraBinding: () => fitting.needsCameras,
        openCameraRebind: async () => fitting.answer,
        applyItemSceneCalibrations: workflow => workflow,
        applyLivePresetModelEffectPreference: workflow => workflow,
      },
    }),
    host.cp,
  )
  return async () => {
    page.stopLivePresetRuntime()
    await page.deactivateLivePreset()
    page.destroy()
  }
})

/** Returns a workflow of five seconds that begins by showing the item. */
function showOf(item: string) {
  const steps = [
    { id: item, moduleId: 'items', type: 'item', targetId: item, startMs: 0, durationMs: 5000 },
    { id: 'end', moduleId: 'expressions', type: 'expression', targetId: 'wave', startMs: 5000, durationMs: 50 },
  ]
  return { success: true, workflow: { id: item, steps } }
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
const marks = () =>
  [concert, beach].map(preset => {
    const marked = [
      page.isLivePresetActionBusy(preset) && 'busy',
      page.isLivePresetRunning(preset) && 'running',
      page.isLivePresetActive(preset) && 'active',
    ]
    return marked.filter(Boolean).join(' ')
  })
const shown = () => host.journal.map(entry => entry.replace(/^\d+ /, ''))

test('one click plays a preset’s show, after which the preset stays in use and the workflow tab is as before', async () => {
  const own = host.store.createScript('Mine')
  const use = page.enableLivePreset(concert)
  expect(marks()).toEqual(['busy', ''])
  expect(await page.enableLivePreset(concert)).toBe(false)
  await pass(1000)
  expect(marks()).toEqual(['running', ''])
  expect([host._currentScript()?.id, host.store.getActiveScriptId(), host._run]).toEqual([own.id, own.id, null])
  await pass(5000)
  expect(await use).toBe(true)
  expect(marks()).toEqual(['active', ''])
  expect(shown()).toEqual(['item guitar.png', 'expression wave', 'camera halts'])
  expect(bridge.journal).toContain('success running Concert')
})

test('a show whose music is missing plays without it and warns the user', async () => {
  const { workflow } = showOf('guitar.png')
  const audios = [
    { id: 'a', name: 'song', url: 'data:song' },
    { id: 'b', name: 'lost', url: '' },
  ]
  answer('officialLivePresetWorkflow', { workflow: { ...workflow, audios } })
  void page.enableLivePreset(concert)
  await pass(5000)
  expect(marks()).toEqual(['running', ''])
  expect(bridge.journal).toContain('warning musicMissing lost')
})

test('starting another preset ends the running one, which is no longer marked as used', async () => {
  const first = page.enableLivePreset(concert)
  await pass(1000)
  bridge.answers.officialLivePresetWorkflow = showOf('umbrella.png')
  const second = page.enableLivePreset(beach)
  await pass(1000)
  expect([await first, ...marks()]).toEqual([false, '', 'running'])
  await pass(5000)
  expect([await second, ...marks()]).toEqual([true, '', 'active'])
  void page.enableLivePreset(concert)
  await pass(1000)
  expect(drawn).toEqual(['running', ''])
})

test.each([
  [0, 1],
  [1, 0],
])(
  'when two presets are prepared at once, only the one clicked later is shown, ready first or last (%i)',
  async (...order) => {
    const installations = [Promise.withResolvers<object>(), Promise.withResolvers<object>()]
    bridge.answers.cpImportAssets = installations.map(({ promise }) => promise)
    bridge.answers.officialLivePresetWorkflow = [showOf('guitar.png'), showOf('umbrella.png')]
    const earlier = page.enableLivePreset(concert)
    await pass(100)
    const other = new LivePresetsPage(() => ({ view: page.view, fitting: page.fitting }), host.cp)
    const later = other.enableLivePreset(beach)
    await pass(100)
    expect(marks()).toEqual(['', 'busy'])
    for (const number of order) {
      installations[number]?.resolve({ success: true, results: [] })
      await pass(1000)
    }
    expect([await earlier, ...marks(), ...shown()]).toEqual([false, '', 'running', 'item umbrella.png'])
    await pass(5000)
    expect(await later).toBe(true)
    other.destroy()
  },
)

test.each([
  [0, 1],
  [1, 0],
])(
  'when two presets are read at once, only the one clicked later is shown, read first or last (%i)',
  async (...order) => {
    const readings = [Promise.withResolvers<object>(), Promise.withResolvers<object>()]
    bridge.answers.officialLivePresetWorkflow = readings.map(({ promise }) => promise)
    void page.enableLivePreset(concert)
    void page.enableLivePreset(beach)
    await pass(100)
    for (const number of order) {
      readings[number]?.resolve(showOf(['guitar.png', 'umbrella.png'][number] ?? ''))
      await pass(1000)
    }
    expect([...marks(), shown().at(-1)]).toEqual(['', 'running', 'item umbrella.png'])
  },
)

test("ending presets leaves the user's own workflow playing", async () => {
  const script = host.store.createScript('Mine')
  host.store.updateScript(script.id, { steps: showOf('cup.png').workflow.steps as never })
  void host._runScript()
  await pass(1000)
  await page.endLivePreset(concert)
  await page.deactivateLivePreset()
  expect(host._workflowRunning).toBe(true)
})

const clearings = () => bridge.calls.filter(([name]) => name === 'cpUnloadAllItems').map(([, kept]) => kept)

test.each([
  ['', 0, ['hat', 'own guitar']],
  [' unless VTube Studio has restarted since', Number.MAX_SAFE_INTEGER, ['hat', 'own guitar', 'guitar', 'gate']],
])(
  'ending a preset leaves the items that the user wanted to keep, but not those of the preset before%s',
  async (...given) => {
    const [, vts_started_at, kept] = given
    CPPlaybackCleanup.save({ enabled: true, items: true, postfx: false })
    vi.spyOn(CPPlaybackCleanup, 'chooseExistingItems').mockResolvedValue('keep')
    const { workflow } = showOf('guitar.png')
    const scene = { id: 'gate', moduleId: 'items', type: 'itemScene', targetId: 'gate', startMs: 0, durationMs: 50 }
    vi.spyOn(ItemSceneConfigProtocol, 'validateRuntimeConfig').mockReturnValue({ valid: true } as never)
    answer('officialLivePresetWorkflow', { workflow: { ...workflow, steps: [...workflow.steps, scene] } })
    answer('cpGetItems', listOf(itemOf('hat.png', ['hat']), itemOf('guitar.png', ['own guitar'])))
    const load = vi.spyOn(host.tabs.get('items') as unknown as CPItemsTab, 'loadItemForWorkflow')
    void page.enableLivePreset(concert)
    await pass(6000)
    expect(marks()).toEqual(['active', ''])
    expect(load).toHaveBeenCalledWith('guitar.png', expect.objectContaining({ keptItems: ['hat', 'own guitar'] }))

    answer('cpGetItems', {
      ...listOf(itemOf('hat.png', ['hat']), itemOf('guitar.png', ['own guitar', 'guitar'])),
      scenesOnStage: [{ name: sceneSlot.name, instanceIDs: ['gate'] }],
    })
    answer('checkVtsRunning', { vts_running: true, vts_started_at })
    bridge.answers.officialLivePresetWorkflow = showOf('umbrella.png')
    void page.enableLivePreset(beach)
    await pass(1000)
    expect(marks()).toEqual(['', 'running'])
    void page.endLivePreset(beach)
    await pass(1000)
    expect(clearings()).toEqual([kept])
  },
)

test.each<readonly [what: string, change: () => unknown]>([
  ['its user has reset the scene', () => CPPlaybackCleanup.run()],
  ['VTube Studio was seen closed', () => stage.loseScene()],
  ['VTube Studio has restarted', () => answer('checkVtsRunning', { vts_running: true, vts_started_at: Date.now() })],
])(
  'once %s, a preset that is still playing has nothing to stop afterwards, unless further steps follow',
  async (_what, change) => {
    const [item, wave] = showOf('guitar.png').workflow.steps
    for (const [last, mark] of [
      [{ ...item, type: 'wait', moduleId: 'workflow' }, ''],
      [{ ...wave, durationMs: 1000 }, 'active'],
    ]) {
      answer('officialLivePresetWorkflow', { workflow: { steps: [item, last] } })
      clearWorkflowCache()
      void page.enableLivePreset(concert)
      await pass(3500)
      void change()
      await pass(6000)
      expect(marks()).toEqual([mark, ''])
    }
  },
)

test('ending a preset whose scene was reset leaves the items that came since', async () => {
  CPPlaybackCleanup.save({ enabled: true, items: true, postfx: false })
  void page.enableLivePreset(concert)
  await pass(2000)
  await CPPlaybackCleanup.run()
  const before = clearings()
  await pass(1000)
  await page.endLivePreset(concert)
  expect([clearings(), ...marks()]).toEqual([before, '', ''])
})

test('stopping ends a preset’s show at once, also while it is being prepared', async () => {
  const use = page.enableLivePreset(concert)
  await pass(1000)
  await page.deactivateLivePreset()
  expect([await use, ...marks()]).toEqual([false, '', ''])
  expect(bridge.calls.at(-1)).toEqual(['cpModelStyleLayerSync', { layer: 'preset', snapshot: { groups: [] } }])

  host.startJournal()
  const installation = Promise.withResolvers<object>()
  bridge.answers.cpImportAssets = installation.promise
  const early = page.enableLivePreset(concert)
  await pass(100)
  expect([isStatusShown, ...marks()]).toEqual([true, 'busy', ''])
  await page.deactivateLivePreset()
  expect([isStatusShown, ...marks()]).toEqual([false, '', ''])
  installation.resolve({ success: true, results: [] })
  await pass(10_000)
  expect([await early, ...marks(), ...shown()]).toEqual([false, '', ''])
})

test.each([
  ['ended meanwhile', true],
  ['not brought back', false],
])('a preset that is %s while VTube Studio restarts for its model causes no second restart', async (_what, success) => {
  const fox = presetOf([assetOf('models', 'fox'), assetOf('backgrounds', 'sky')], { livePresetId: 'fox' })
  const steps = [{ moduleId: 'models', type: 'model', targetId: 'fox' }]
  const restarted = Promise.withResolvers<object>()
  localStorage.setItem('tvr_vts_restart_notice_dismissed_v1', '1')
  Object.assign(bridge.answers, {
    officialLivePresetWorkflow: { success: true, workflow: { steps } },
    cpImportAssets: { success: true, results: [{ success: true, source_path: 'D:/Presets/stage/models/fox' }] },
    cpGetAvailableModels: { success: true, models: [] },
    launchAllModels: restarted.promise,
  })
  Object.assign(host.tabs.get('models') ?? {}, { _models: [] })
  Object.assign(host.cp, { _buildModelConfigReloadPayload: () => ({}) })
  host.status = { ...host.status, needsReload: true, applyMode: 'reload' }
  const use = page.enableLivePreset(fox)
  await pass(1000)
  expect(bridge.journal.at(-1)).toBe('launchAllModels')
  if (success) await page.endLivePreset(fox)
  answer('cpGetAvailableModels', { models: [{ modelID: 'fox' }] })
  restarted.resolve({ success })
  await pass(10_000)
  expect([await use, ...shown()]).toEqual([false])
})

test('ending a preset does not cancel the next one, which waits until the scene is cleared', async () => {
  void page.enableLivePreset(concert)
  await pass(6000)
  const [installed, cleared] = [Promise.withResolvers<object>(), Promise.withResolvers<object>()]
  bridge.answers.cpImportAssets = installed.promise
  bridge.answers.cpModelStyleLayerSync = [cleared.promise, { success: true }]
  void page.enableLivePreset(beach)
  await pass(100)
  void page.endLivePreset(concert)
  installed.resolve({ success: true, results: [] })
  await pass(1000)
  const whileClearing = marks()
  cleared.resolve({ success: true })
  await pass(1000)
  expect([whileClearing, marks()]).toEqual([
    ['', 'busy'],
    ['', 'running'],
  ])
})

test('ending a preset does not cancel the next one, whose show is about to begin', async () => {
  void page.enableLivePreset(concert)
  await pass(6000)
  const ready = Promise.withResolvers<object>()
  host.answers.set('own styles', ready.promise)
  void page.enableLivePreset(beach)
  await pass(1000)
  expect(marks()).toEqual(['active', 'running'])
  await page.endLivePreset(concert)
  ready.resolve({ success: true })
  await pass(1000)
  expect(marks()).toEqual(['', 'running'])
})

const lastLighting = {
  moduleId: 'postfx',
  type: 'co_light',
  targetId: 'sunset',
  startMs: 2000,
  meta: { runtimeCleanupColorOverlay: true },
}

test.each([
  ['plays on', {}],
  ['ends at the lighting of the last one', { steps: [lastLighting] }],
])('a preset is not marked as used when its show %s while VTube Studio is closed', async (_what, members) => {
  host.answers.set(lastLighting.targetId, { success: false, error: 'too late' })
  answer('officialLivePresetWorkflow', { workflow: { ...showOf('guitar.png').workflow, ...members } })
  const use = page.enableLivePreset(concert)
  bridge.answers.checkVtsRunning = { success: true, vts_running: false }
  await pass(6000)
  expect([await use, ...marks()]).toEqual([false, '', ''])
  // The pages already show that VTube Studio is closed
  expect(bridge.journal).not.toContain('warning vtsClosed')
})

test("starting the user's own workflow ends a preset's show", async () => {
  const script = host.store.createScript('Mine')
  host.store.updateScript(script.id, { steps: showOf('cup.png').workflow.steps as never })
  const use = page.enableLivePreset(concert)
  await pass(1000)
  const own = host._runScript()
  await pass(6000)
  expect([await use, await own, ...marks()]).toEqual([false, true, '', ''])
})

test('a preset can still be ended after another one, started over it, could not begin', async () => {
  void page.enableLivePreset(concert)
  await pass(1000)
  Object.assign(fitting, { needsCameras: true, answer: false })
  const next = page.enableLivePreset(beach)
  await pass(1000)
  expect([await next, ...marks()]).toEqual([false, 'active', ''])
  await page.endLivePreset(concert)
  expect(marks()).toEqual(['', ''])
})

test('a show that only moves and colours the model plays while a window is open in VTube Studio', async () => {
  const steps = [
    { moduleId: 'cameras', type: 'camera', targetId: 'close', startMs: 0 },
    { moduleId: 'modelStyles', type: 'modelStyle', targetId: 'red', params: { modelStyleSnapshot: { name: 'red' } } },
  ]
  answer('officialLivePresetWorkflow', { workflow: { steps } })
  answer('cpGetItems', { items: [], itemsInSceneCount: 0, canLoadItemsRightNow: false })
  const use = page.enableLivePreset(concert)
  await pass(10_000)
  expect([await use, ...marks()]).toEqual([true, 'active', ''])
  expect(shown()).toEqual(['camera close', 'style red', 'camera halts'])
})

test.each([
  ['a package that cannot be read', () => fail('officialLivePresetWorkflow', 'gone'), ['active', ''], 'error gone'],
  [
    'a workflow without steps',
    () => answer('officialLivePresetWorkflow', { workflow: {} }),
    ['active', ''],
    'error workflowReadFailed',
  ],
  [
    'cameras that are not fitted',
    () => Object.assign(fitting, { needsCameras: true, answer: false }),
    ['active', ''],
    '',
  ],
  ['lighting that fails on stage', () => failOnStage('sunset'), ['', ''], 'error no model'],
  [
    'a window that is open in VTube Studio',
    () => answer('cpGetItems', { items: [], itemsInSceneCount: 0, canLoadItemsRightNow: false }),
    ['active', ''],
    'warning vtsWindowOpen',
  ],
  [
    'a show of which nothing has come',
    () => {
      for (const id of ['guitar.png', 'wave']) host.answers.set(id, { success: false, error: 'refused' })
    },
    ['', ''],
    'warning stepsMissed 2 2 ',
  ],
])('%s keeps only its own preset from playing, and the next click works', async (_what, spoil, left, told) => {
  const play = async (preset: typeof concert) => {
    const use = page.enableLivePreset(preset)
    await pass(10_000)
    return use
  }
  await play(concert)
  spoil()
  clearWorkflowCache()
  expect([await play(beach), ...marks()]).toEqual([false, ...left])
  if (told) expect(bridge.journal).toContain(told)
  host.answers.clear()
  fitting.needsCameras = false
  answer('cpGetItems', { items: [], itemsInSceneCount: 0 })
  bridge.answers.officialLivePresetWorkflow = showOf('umbrella.png')
  clearWorkflowCache()
  expect([await play(beach), ...marks()]).toEqual([true, '', 'active'])
})

function failOnStage(targetId: string): void {
  host.answers.set(targetId, { success: false, error: 'no model' })
  answer('officialLivePresetWorkflow', { workflow: { steps: [{ moduleId: 'postfx', type: 'co_light', targetId }] } })
}

function fail(request: string, error: string): void {
  bridge.answers[request] = { success: false, error }
}

function answer(request: string, members: object): void {
  bridge.answers[request] = { success: true, ...members }
}

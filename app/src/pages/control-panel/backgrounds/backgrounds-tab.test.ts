/*
 * Drives the tab through a fake bridge, a fake panel and fake timers. The `costs` table is the one
 * source of truth: the list from the bridge and the reload status are both computed from it, and
 * the panel's fake reload turns every entry to 'ready'. A test changes `costs` or an answer of the
 * bridge, clicks a background, moves the clock on, and then checks the hotkeys pressed, the setups
 * applied and the messages shown. Because `list()` is computed at the moment of the call, the
 * bridge keeps an old list until a test or the fake reload replaces it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { cleanStatus } from '../live/reload-status-rules.ts'
import type { Panel } from '../panel.ts'
import type { ModelConfigApplyOptions, ModelConfigApplyResult, ModelConfigReloadStatus } from '../reload-status.ts'
import { CPBackgroundsTab } from './backgrounds-tab.ts'

/**
 * Vitest moves hoisted blocks above the imports, so the fake bridge is loaded before the tab and
 * the services it imports.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// The tests read the messages of the mocked toasts from the bridge's journal, through `said`.
vi.mock('../../../utils/toast.ts')

type Cost = 'ready' | 'reload' | 'restart'

/**
 * Hoisted because the mock factory below is moved above the imports too. Tests change the field
 * and keep the object, since the factory holds on to it.
 */
const user = vi.hoisted(() => ({ agrees: true }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => user.agrees }))

/** What each background needs before VTube Studio can show it. */
let costs: Record<string, Cost>
/**
 * When false, the panel can't read the status: the refresh fails and the tab isn't told of any
 * change.
 */
let readsStatus: boolean
/**
 * `applied` collects the options of each setup in order. `result` overrides fields of the
 * otherwise successful answer.
 */
let panel: { currentTab: string; applied: ModelConfigApplyOptions[]; result: Partial<ModelConfigApplyResult> }
let tab: CPBackgroundsTab

/**
 * Derives the flags from the cost: 'reload' gives no hotkey, `needsReload` true and `needsRestart`
 * false, while 'restart' sets both flags. Only 'ready' has a hotkey, such as 'key beach'.
 */
function entry(nameNoExt: string): BackgroundEntry {
  const cost = costs[nameNoExt]
  const [needsReload, needsRestart] = [cost !== 'ready', cost === 'restart']
  const hotkeyID = cost === 'ready' ? `key ${nameNoExt}` : ''
  const fileName = `${nameNoExt}.png`
  const names = {
    id: nameNoExt,
    name: nameNoExt,
    nameNoExt,
    rawName: fileName,
    fileName,
    filePath: `C:\\VTS\\${fileName}`,
  }
  const origin = { isVideo: false, isBuiltinAsset: false, linkTarget: '', isProtectedRuntimeSource: false }
  return {
    ...names,
    ...origin,
    hotkeyID,
    hasBound: hotkeyID !== '',
    needsReload,
    needsRestart,
    needsApply: needsReload,
  }
}

/**
 * The switch compares `file` with a background's `fileName` to learn whether the file still
 * exists, so both are built as name plus '.png'.
 */
function status(): ModelConfigReloadStatus {
  const items = Object.keys(costs).map(name => ({
    ...entry(name),
    file: `${name}.png`,
    runtimeReady: costs[name] === 'ready',
  }))
  const backgrounds = { ...cleanStatus.domains.backgrounds, items }
  const needsRestart = Object.values(costs).includes('restart')
  return { ...cleanStatus, needsRestart, domains: { ...cleanStatus.domains, backgrounds } }
}

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { getElementById: () => null })
  // The store is shared by all tests of the file, so folders made by one test would otherwise show
  // up in the next.
  Object.assign(cpStateStore.state, blankState())
  costs = { beach: 'ready', city: 'ready', snow: 'reload', new: 'restart' }
  readsStatus = true
  panel = { currentTab: 'settings', applied: [], result: {} }
  const cp = Object.assign(panel, {
    getModelConfigReloadState: status,
    // Hands the status straight back to the tab. `tab` is assigned further down, which works
    // because this runs only after a list has been read.
    _emitModelConfigReloadStatus: (news: ModelConfigReloadStatus) => tab.onModelConfigReloadStatusChanged(news),
    async refreshModelConfigReloadState() {
      if (!readsStatus) return { ...cleanStatus, success: false, error: 'VTube Studio is busy' }
      tab.onModelConfigReloadStatusChanged(status())
      return status()
    },
    // The fake setup takes 1000 ms of fake time, so a test that reaches it must advance the clock
    // or it hangs.
    applyUnifiedModelConfigReload: async (options: ModelConfigApplyOptions) => {
      panel.applied.push(options)
      await new Promise(resolve => setTimeout(resolve, 1000))
      for (const name in costs) costs[name] = 'ready'
      // The switch reads the list again after a setup, and the old answer would take the new
      // hotkeys away again.
      bridge.answers.cpListBackgrounds = list()
      return { success: true, reloadDone: true, restartDone: false, applyMode: 'reload', ...panel.result }
    },
  })
  tab = new CPBackgroundsTab(cp as unknown as Panel)
  bridge.reset({
    cpListBackgrounds: list(),
    cpTriggerHotkey: { success: true },
    cpGetHotkeys: { success: true },
    cpGetCurrentModel: { success: true, model: { modelLoaded: true } },
  })
  await tab._fetchBackgrounds()
  // The first read belongs to the preparation, so the journal starts empty for the test itself.
  bridge.journal = []
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const list = () => ({
  success: true,
  backgrounds: Object.keys(costs).map(entry),
  unboundCount: 1,
  reloadStatus: status(),
})
const triggered = () => bridge.calls.filter(([name]) => name === 'cpTriggerHotkey').map(([, id]) => id)
/**
 * Drops the calls of the bridge that start with 'cp'. Messages stay because they start with their
 * kind, as in 'success cp.bgSwitched', and so does `checkVtsRunning`.
 */
const said = () => bridge.journal.filter(text => !text.startsWith('cp'))

describe('one click', () => {
  test('brings a ready background, whatever name it is called by', async () => {
    // The plain name, the path in another case and the id of the hotkey all lead to the same
    // background.
    for (const name of ['beach', 'C:\\VTS\\BEACH.png', 'key beach']) {
      bridge.calls = []
      await tab.switchBackground(name)
      expect(triggered()).toEqual(['key beach'])
    }
    await tab.switchBackground('gone')
    expect(panel.applied).toEqual([])
  })

  test('brings the very file that was clicked, though another has nearly the same name', async () => {
    // 'beach.png' is the file name of the first background and the full name of the second, so the
    // exact name has to win.
    costs = { beach: 'ready', 'beach.png': 'ready' }
    bridge.answers.cpListBackgrounds = list()
    await tab._fetchBackgrounds({ force: true })
    await tab.switchBackground('beach.png')
    expect(triggered()).toEqual(['key beach.png'])
  })

  test('on a new background sets it up and then shows it', async () => {
    const switching = tab.switchBackground('snow')
    // Halfway through the 1000 ms of the setup there is no hotkey to press yet.
    await vi.advanceTimersByTimeAsync(500)
    expect(triggered()).toEqual([])
    await vi.advanceTimersByTimeAsync(1000)
    await switching
    expect([panel.applied.length, triggered(), said()]).toEqual([
      1,
      ['key snow'],
      ['success cp.bgSetupDone', 'success cp.bgSwitched'],
    ])
  })

  test('during the setup of another background is not lost', async () => {
    const first = tab.switchBackground('new')
    await vi.advanceTimersByTimeAsync(100)
    // The second click on 'city' gets the promise of the first. 'beach' is replaced before its
    // turn, so 'city' alone is pressed once the setup has ended.
    const others = ['beach', 'city', 'city'].map(name => tab.switchBackground(name))
    await vi.advanceTimersByTimeAsync(2000)
    await Promise.all([first, ...others])
    expect([panel.applied.length, triggered()]).toEqual([1, ['key city']])
  })

  test.each([
    [20_000, { applyMode: 'reload' }, 'warning cp.backgrounds.silentAfterReload'],
    [60_000, { applyMode: 'restart', restartDone: true }, 'warning cp.backgrounds.silentAfterRestart'],
  ] as const)('waits %i ms for a VTube Studio that has to come back', async (patience, result, warning) => {
    panel.result = result
    bridge.answers.cpGetHotkeys = { success: false }
    const switching = tab.switchBackground('new')
    // The setup uses up the first 1000 ms, so the wait of 20 or 60 seconds can't be over at this
    // point.
    await vi.advanceTimersByTimeAsync(patience)
    expect(said()).not.toContain(warning)
    await vi.advanceTimersByTimeAsync(4000)
    await switching
    expect([said().at(-1), triggered()]).toEqual([warning, []])
  })

  test.each([
    [false, ['warning No model loaded']],
    [true, []],
  ])('says why when nothing could be set up, unless the user has ended it (%s)', async (cancelled, told) => {
    panel.result = { success: false, cancelled, error: 'No model loaded' }
    const switching = tab.switchBackground('snow')
    await vi.advanceTimersByTimeAsync(2000)
    await switching
    expect([said(), triggered()]).toEqual([told, []])
  })
})

test('a background that VTube Studio hears of late is no failure, and in a show not even news', async () => {
  const late = { success: false, error: 'x', reason: 'connection' }
  bridge.answers.checkVtsRunning = { success: true, vts_running: true }
  for (const options of [{}, { silent: true }]) {
    bridge.answers.cpTriggerHotkey = [late, { success: true }]
    const switching = tab.switchBackground('beach', options)
    await vi.advanceTimersByTimeAsync(2000)
    await switching
  }
  // Each round asks once whether VTube Studio runs and then presses again. The silent second round
  // adds no success message.
  expect(said()).toEqual(['checkVtsRunning', 'success cp.bgSwitched', 'checkVtsRunning'])
})

describe('a switch that VTube Studio refuses', () => {
  test.each([
    ['lost', { success: false, error: 'x', reason: 'connection' }, 0],
    ['unknown', { success: false, error: 'No such hotkey' }, 1],
    ['well, but a question open', { success: false, error: 'Click Allow', reason: 'permission_asked' }, 0],
    ['well, but a window open', { success: false, error: 'Close it', data: { errorID: 205 } }, 0],
  ])('connection %s: restarts VTube Studio at most once', async (_case, answer, restarts) => {
    // Every press gets this same refusal. In the 'unknown' case the press after the restart fails
    // as well, and must not lead to a second restart.
    bridge.answers.cpTriggerHotkey = answer
    const switching = tab.switchBackground('beach')
    await vi.advanceTimersByTimeAsync(5000)
    expect(await switching).toMatchObject({ success: false })
    expect(panel.applied.map(({ payloadPatch }) => payloadPatch)).toEqual(
      Array(restarts).fill({ force_background_restart_ids: ['beach'] }),
    )
    expect(said()).toContain(`warning ${answer.error}`)
  })
})

test('a deleted background is reported, and the scene stays as it is', async () => {
  delete costs.beach
  // The tab still knows 'beach' from the first read, while the status and the new list both lack
  // it.
  bridge.answers.cpListBackgrounds = list()
  await tab.switchBackground('beach')
  expect([triggered(), panel.applied, said()]).toEqual([[], [], ['warning cp.bgGone']])
  expect(tab._backgrounds.map(({ nameNoExt }) => nameNoExt)).not.toContain('beach')
})

test('a background without pending changes is switched to at once', async () => {
  // The list is computed before the deletion, so it still has 'beach' and only the status leaves
  // it out. Reading the list again proves that the file exists.
  bridge.answers.cpListBackgrounds = list()
  delete costs.beach
  await tab.switchBackground('beach')
  expect([triggered(), said()]).toEqual([['key beach'], ['success cp.bgSwitched']])
})

test('nothing is changed while it is unknown what a background needs', async () => {
  readsStatus = false
  await tab.switchBackground('snow')
  expect([panel.applied, triggered(), said()]).toEqual([[], [], ['warning VTube Studio is busy']])
})

test('VTube Studio is not restarted for a background if the user declines', async () => {
  user.agrees = false
  await tab.switchBackground('new')
  bridge.answers.cpTriggerHotkey = { success: false, error: 'No such hotkey' }
  await tab.switchBackground('beach')
  // Set back before the check, so that a failed expectation doesn't leave the following tests with
  // a user who declines.
  user.agrees = true
  expect([panel.applied, said()]).toEqual([[], ['warning No such hotkey']])
})

test('a workflow that has changed the model goes on with the same files', async () => {
  tab.onModelChanged()
  expect(tab.resolveWorkflowResource('beach', 'background')).toMatchObject({ id: 'beach', canTrigger: false })
  // `onModelChanged` has emptied the hotkey. The status that the switch reads first brings it
  // back, without a setup.
  await tab.switchBackground('beach')
  expect(triggered()).toEqual(['key beach'])
})

test('workflows get the wind first, and each type its way to run', () => {
  tab._folderStore.createFolder('', 'Seasons')
  const resources = tab.listWorkflowResources()
  expect(resources.map(({ type }) => type)).toEqual(['physicsWind', 'backgroundFolder', ...Array(4).fill('background')])
  const ways = resources.map(resource => tab.getWorkflowExecutionStrategy(resource))
  // The backgrounds come in the order of `costs`: two are ready, and the other two wait 5000 ms
  // for a reload. The folder can't run, so it gets that delay too.
  expect(ways.map(way => [way?.action, way?.executionPolicy, way?.preflightDelay])).toEqual([
    ['applyPhysicsWind', 'api-physics-override', 0],
    ['runFolder', 'folder-only', 5000],
    ['switchBackground', 'trigger-hotkey', 0],
    ['switchBackground', 'trigger-hotkey', 0],
    ['switchBackground', 'requires-setup', 5000],
    ['switchBackground', 'requires-setup', 5000],
  ])
  expect(tab.resolveWorkflowResource('wind_strong')).toMatchObject({ type: 'physicsWind', baseWind: 85 })
})

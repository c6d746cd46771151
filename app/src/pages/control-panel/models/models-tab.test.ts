/*
 * Runs the models tab and `NewModels` against a fake bridge instead of VTube Studio. Each test
 * sets the bridge's answers with `bridge.reset`, acts on the tab, and compares `bridge.calls`
 * (name and arguments) or `bridge.journal` (requests, toasts and other steps in the order they
 * happened). `beforeEach` gives the tests a tab that has read its list already, with `ink` on
 * stage and `nim` free to load. Several tests hold a call open on purpose, to check what happens
 * in between.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ImportedBundle, VtsModelEntry } from '../../../../bridge/control-panel.ts'
import { configService } from '../../../services/config-service.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { Panel } from '../panel.ts'
import { cpUserData } from '../user-data.ts'
import { CPModelsTab } from './models-tab.ts'
import { NewModels } from './new-models.ts'

/**
 * Hoisted code runs before the static imports, so the fake bridge is loaded before the modules
 * that are tested.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

/**
 * The mock below is moved to the top of the module, so the object it reads must be hoisted as
 * well. `agrees` is read at the time of the question, which lets a test change the user's answer
 * between two calls.
 */
const user = vi.hoisted(() => ({ agrees: false }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => user.agrees }))

/**
 * The names differ from the IDs (`ink` is called `ink!`), so an expectation shows which of the two
 * the code used.
 */
const models = ['ink', 'nim'].map(modelID => ({ modelID, modelName: `${modelID}!` }))
const list = { success: true, models, currentModelID: 'ink' }

let panel: { -readonly [Member in 'modelInfo' | '_currentModelId' | 'currentTab']: Panel[Member] }
let tab: CPModelsTab

beforeEach(async () => {
  // There is no page here: a lookup by ID finds no element.
  vi.stubGlobal('document', { getElementById: () => null })
  Object.assign(cpStateStore.state, blankState())
  panel = { modelInfo: null, _currentModelId: 'ink', currentTab: 'models' }
  // The wait ends at once but leaves an entry, so a test can see at which point of a switch it
  // happens.
  const waitForModelContext = async (id: string) => void bridge.journal.push(`wait for ${id}`)
  tab = new CPModelsTab({ ...panel, waitForModelContext, _renderTabs() {} } as unknown as Panel)
  bridge.reset({ cpGetAvailableModels: list })
  await tab._fetchModels()
  // The list reading above has left its own entries, which would otherwise stand first in the
  // expected journals.
  bridge.journal = []
})

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('one model is loaded at a time, and the one on stage not at all', async () => {
  bridge.reset({ cpLoadModel: { success: true, recovered: true, model: { modelName: 'Nimbus' } } })
  expect(await tab.switchModel('ink')).toEqual({ success: true, skipped: true, modelID: 'ink' })
  // This is not awaited, so the next call arrives while the first is still loading. The lock is
  // checked before the current model, so even `ink`, still on stage, is answered with `switching`.
  const switching = tab.switchModel('nim')
  expect(await tab.switchModel('ink')).toEqual({ success: false, skipped: true, reason: 'switching' })
  expect(await switching).toMatchObject({ success: true, recovered: true })
  expect(bridge.calls).toEqual([['cpLoadModel', 'nim']])
  expect(bridge.journal).toEqual([
    'cpLoadModel',
    'success cp.loadingModel',
    'wait for nim',
    'success cp.modelSwitched: Nimbus',
  ])
  expect([tab._currentModelID, tab._switching]).toEqual(['nim', false])
})

test('a click on another card names the model that is on its way; the second click on that one says nothing', async () => {
  bridge.reset({ cpLoadModel: { success: true, model: { modelName: 'Nimbus' } } })
  const click = (modelId: string) => {
    // The target is found only as a card, so a search for anything else within it, such as a
    // button, gives null.
    const closest = (selector: string) => (selector === '.cp-card' ? { dataset: { modelId } } : null)
    tab.handleClick({ target: { closest } } as unknown as MouseEvent)
  }
  // The text shows its values after the key, so the journal tells which model the message names.
  vi.spyOn(tab, 't').mockImplementation((key, _fallback, values) => [key, ...Object.values(values ?? {})].join(' '))
  // The first click starts the load of `nim`. The second finds the same model loading and is
  // skipped silently. The third is for `ink`, so it names `nim!`.
  for (const id of ['nim', 'nim', 'ink']) click(id)
  await vi.waitUntil(() => !tab._switching)
  expect(bridge.journal.slice(0, 3)).toEqual([
    'cpLoadModel',
    'success cp.loadingModel',
    'info launch.stillRunning nim!',
  ])
})

test.each([
  ['refused', { success: false, error: '模型不存在', error_en: 'No such model' }, '模型不存在'],
  ['without an answer', new Error('gone'), 'gone'],
])('a load that is %s changes nothing and says why', async (_case, answer, reason) => {
  bridge.reset({ cpLoadModel: answer })
  expect(await tab.switchModel('nim')).toMatchObject({ success: false })
  expect(bridge.journal.at(-1)).toBe(`warning cp.modelSwitchFailed: ${reason}`)
  // Both kinds of failure must release the lock and leave the old model marked, or no later switch
  // could start.
  expect([tab._currentModelID, tab._switching]).toEqual(['ink', false])
})

test('a list that was asked for before a switch does not undo it', async () => {
  const late = Promise.withResolvers<object>()
  bridge.reset({ cpGetAvailableModels: late.promise, cpLoadModel: { success: true, model: { modelName: 'Nimbus' } } })
  const reading = tab._fetchModels()
  await tab.switchModel('nim')
  // The answer still names `ink`, since the list was asked for before the switch. The tab sees
  // that its own ID changed while it waited and keeps `nim`.
  late.resolve(list)
  await reading
  expect(tab._currentModelID).toBe('nim')
})

test('workflows go on with the last list while VTube Studio does not answer', async () => {
  bridge.reset({ cpGetAvailableModels: { success: false, error: 'timeout' } })
  cpUserData.setMeta('models', 'nim', { hiddenFromLauncher: true })
  tab.onModelChanged()
  tab.onActivate()
  await tab._fetchPromise
  // Only a list that arrives clears this mark, so the next activation asks again.
  expect(tab._needsRefresh).toBe(true)
  // `nim` is hidden, yet it is still listed: hiding concerns the cards and not the workflows.
  expect(tab.listWorkflowResources().map(({ name }) => name)).toEqual(['ink!', 'nim!'])
})

test('a list that VTube Studio did not give once is asked for again while the user looks', async () => {
  vi.useFakeTimers()
  // The answers in the array are given one after the other: first the lost connection, then the
  // list.
  bridge.reset({ cpGetAvailableModels: [{ success: false, error: 'connection lost', reason: 'connection' }, list] })
  tab.onModelChanged()
  tab.onActivate()
  await vi.advanceTimersByTimeAsync(3000)
  expect([bridge.calls.length, tab._needsRefresh]).toEqual([2, false])

  bridge.reset({ cpGetAvailableModels: { success: false, error: 'connection lost', reason: 'connection' } })
  await tab._fetchModels()
  // Leaving the tab stops the repeated asking, so the nine seconds that follow add no request to
  // the first one.
  tab.onDeactivate()
  await vi.advanceTimersByTimeAsync(9000)
  expect(bridge.calls).toHaveLength(1)
  vi.useRealTimers()
})

test('VTube Studio comes back with other models, which the open tab shows at once', async () => {
  vi.spyOn(tab, 'isShown').mockReturnValue(true)
  tab.onVtsLost()
  const { models } = list
  bridge.reset({ cpGetAvailableModels: { ...list, models: models.slice(0, 1) } })
  tab.onDataRefreshed()
  await tab._fetchPromise
  // The list that has just arrived cleared the need for a refresh, so this second call sends
  // nothing.
  tab.onDataRefreshed()
  expect([tab._models.length, bridge.calls.length]).toEqual([1, 1])
})

test('an encrypted model from a share comes to VTube Studio, and what fails there is no end', async () => {
  const share = { imported: [{ installedAsEncryptedModel: true }], skipped: [] } as unknown as ImportedBundle
  user.agrees = true
  // The method is protected. `Reflect.get` reaches it without a type error, and `call` gives it
  // the tab as `this`.
  const importShare = () => Reflect.get(tab, 'afterBundleImport').call(tab, share)
  bridge.reset({ cpGetAvailableModels: list, launchAllModels: new Error('drive') })
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('')
  await importShare()
  expect(bridge.journal).toEqual(['cpGetAvailableModels'])

  vi.spyOn(configService, 'getVtsPath').mockReturnValue('D:\\VTS')
  await importShare()
  // The journal goes on from the first import, so its one entry is cut off. The failed launch
  // gives a warning, and the list is still read after it.
  expect(bridge.journal.slice(1)).toEqual([
    'success cp.models.encryptedImportLaunching',
    'launchAllModels',
    'warning drive',
    'cpGetAvailableModels',
  ])

  bridge.reset({ cpGetAvailableModels: list, launchAllModels: { success: false, cancelled: true, error: 'No' } })
  await importShare()
  expect(bridge.journal.filter(text => text.startsWith('warning'))).toEqual([])
})

test('an import that failed in part tells both', async () => {
  const answer = {
    success: false,
    partialSuccess: true,
    importedCount: 1,
    failedCount: 1,
    failed: [{ error: 'no model' }],
  }
  bridge.reset({ cpImportAssets: answer, cpGetAvailableModels: list })
  vi.stubGlobal('modelsPage', {
    // The promise resolves at once and writes an entry, so the journal shows that this refresh
    // comes after the tab's own messages.
    refreshModels: async () => void bridge.journal.push('refresh the launcher’s own list'),
  })
  await tab.importModels()
  expect(bridge.journal).toEqual([
    'cpImportAssets',
    'cpGetAvailableModels',
    'success cp.importSuccess',
    'warning cp.importPartial: no model',
    'refresh the launcher’s own list',
  ])
  // A cancelled import counts no models, so neither list is read again.
  bridge.reset({ cpImportAssets: { success: false, cancelled: true } })
  await tab.importModels()
  expect(bridge.journal).toEqual(['cpImportAssets'])
})

test('an imported model takes a restart also when VTube Studio has told its models only afterwards', async () => {
  // This tab has never read a list, so it has no IDs from before the import to compare with.
  const freshTab = new CPModelsTab(panel as unknown as Panel)
  const imported = { success: true, importedCount: 1, results: [], failed: [], skipped: [] }
  bridge.reset({ cpImportAssets: imported, cpGetAvailableModels: list })
  vi.stubGlobal('modelsPage', { refreshModels: async () => {} })
  // The tab keeps its `NewModels` in a private field. A spy on the prototype still runs the real
  // method and records the instance it was called on.
  const expected = vi.spyOn(NewModels.prototype, 'expect')
  await freshTab.importModels()
  const newModels = expected.mock.contexts[0] as NewModels | undefined
  // The first list serves as its own baseline: 0 new IDs against 1 expected, so one is missing. An
  // empty baseline would count both models as new and hide the notice.
  expect(newModels?.areMissing).toBe(true)
})

test('a share package goes the way of the tab’s import', async () => {
  const failed = [{ success: false, source_path: 'D:\\panel.zip', code: 'SHARE_PACKAGE' }]
  bridge.reset({ cpImportAssets: { success: false, importedCount: 0, failed } })
  const taken = vi.spyOn(tab, 'importTabShare').mockResolvedValue()
  await tab.importModels()
  expect(taken).toHaveBeenCalledWith('models', expect.objectContaining({ bundlePath: 'D:\\panel.zip' }))
  expect(bridge.journal).toEqual(['cpImportAssets'])
})

test('a model that VTube Studio does not list yet takes a restart, which the user decides', async () => {
  const known = models as unknown as readonly VtsModelEntry[]
  const [, ...others] = known
  const newModels = new NewModels(() => {})
  // The baseline lacks `ink`, so the list has 1 new ID for 1 expected model and nothing is
  // missing.
  newModels.expect(1, others, known)
  expect(newModels.areMissing).toBe(false)

  newModels.expect(1, known, known)
  expect(newModels.areMissing).toBe(true)
  bridge.reset({ launchAllModels: { success: true } })
  // A refusal keeps the notice and launches nothing; consent launches once and clears it. That is
  // why the journal has a single entry for two calls.
  for (const agrees of [false, true]) {
    user.agrees = agrees
    await newModels.restart()
    expect(newModels.areMissing).toBe(!agrees)
  }
  expect(bridge.journal).toEqual(['launchAllModels'])
})

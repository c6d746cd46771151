/*
 * Runs whole launches against a fake bridge and compares its journal with the expected one, so
 * requests, toasts and drive dialogs are checked in their order. The helper launch lays a test's
 * answers over a set in which everything works, drives the fake timers and makes sure that the
 * progress box is closed at the end. Two filters then split the journal: deeds keeps the requests
 * that change something, and outcome keeps what the user sees. The later tests replace parts of
 * the page or of the control panel to look at progress, arguments and what follows a launch.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { modelStyleRuntime } from '../control-panel/model-styles/style-runtime.ts'
import { modelEntry } from './fake-models.ts'
import type { LaunchPage } from './launch-page.ts'
import { modelsLaunchModel, modelsValidateVtsPathBeforeLaunch } from './launch-sequence.ts'

/**
 * vi.hoisted runs ahead of the static imports, so the fake bridge is loaded before the modules
 * under test.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

// No factory is given here, yet the tests read toasts from the journal, for example 'warning
// models.gone'. The replacement for this module therefore has to keep writing them there.
vi.mock('../../utils/toast.ts')

/**
 * Vitest moves vi.mock above the imports, so the list that its factory uses is hoisted as well.
 * Each dialog takes the next answer; an empty list yields undefined, which stands for a user who
 * chooses nothing.
 */
const user = vi.hoisted(() => ({ answers: [] as (boolean | string)[] }))
vi.mock('../../components/choice-dialog.ts', () => ({ showChoices: async () => user.answers.shift() }))

const plain = modelEntry('Inky')
/**
 * The product name and the model name differ on purpose in the data, so the journal shows which of
 * them was tried. For the plain model both are Inky.
 */
const encrypted = modelEntry('mochi.dat', { source_type: 'encrypted', product_name: '糯米兔', model_name: 'Mochi' })

const ok = { success: true }
const apiOff = { success: false, code: 'VTS_API_OFF' }
const running = { success: true, vts_running: true }
const closed = { success: true, vts_running: false }
const notListed = { success: false, code: 'MODEL_NOT_AVAILABLE_IN_VTS', error_en: 'unknown' }
const cancelled = { success: false, cancelled: true, error: 'User cancelled' }
const failed = { success: false, error: 'broken' }

/**
 * Keys are the names of bridge requests. A list is handed out answer by answer, which is why the
 * catalog, itself a list, sits in a second pair of brackets. A test overrides single keys and
 * keeps the rest.
 */
const working = {
  validateAndFixVtsPath: { valid: true, path: 'D:\\VTS' },
  scanModelCatalog: [[encrypted, plain]],
  checkVtsRunning: running,
  encryptedRuntimeStatus: { success: true, ready: false },
  prepareEncryptedRuntime: ok,
  ensureVtsReady: ok,
  loadModelViaApi: ok,
  launchAllModels: ok,
  stopModel: ok,
}

/**
 * Shared by the pages of this file, so that launch can check after the end of a launch that no
 * progress box was left behind.
 */
let isBoxOpen = false

/**
 * Writes just three things to the journal: the watch on the drive, the arrival on stage and the
 * drive dialog. note returns a function, hence the extra call in the dialog. A dialog that knows
 * the launched model adds its name, as in 'drive dialog after Inky'.
 */
function fakePage(models: readonly ModelCatalogEntry[]): LaunchPage {
  const note = (text: string) => () => void bridge.journal.push(text)
  return {
    models,
    vtsPath: 'D:\\VTS',
    showProgress() {
      isBoxOpen = true
    },
    updateProgress() {},
    hideProgress() {
      isBoxOpen = false
    },
    updateVtsPathDisplay() {},
    refreshModels: async () => {},
    startVfsHealthCheck: note('watch drive'),
    stopVfsHealthCheck() {},
    modelSwitched: note('on stage'),
    _showVfsFailureDialog: async (_result, _isGlobal, launched) =>
      note(`drive dialog${launched ? ` after ${launched.name}` : ''}`)(),
  }
}

/**
 * The timers are run before the promise is awaited. The other way round the test would hang, since
 * a launch waits on timers that stand still by themselves.
 */
async function launch(entry: ModelCatalogEntry, answers: object, models = [encrypted, plain]): Promise<void> {
  bridge.reset({ ...working, ...answers })
  const launched = modelsLaunchModel(fakePage(models), entry.path)
  await vi.runAllTimersAsync()
  await launched
  expect(isBoxOpen).toBe(false)
}

const inky = ['on stage', 'success models.launchSwitched Inky']

/** The requests of a launch that change something. */
const deeds = () => bridge.journal.filter(act => /^(ensure|prepare|load|launch|stop|watch)/.test(act))
/** The messages that the user has seen. */
const outcome = () => bridge.journal.filter(act => /^(success|warning|error|on stage|drive dialog)/.test(act))

/** The requests after a launch. */
const handleAfterLaunch = vi.fn()
/**
 * The same object stands for the control panel and for the app. It keeps what a test assigns to
 * it, because the hooks below reset mocks and not its fields.
 */
const panel = { currentTab: 'expressions', isActive: () => false, enterControlPanel: vi.fn() }

// The translation is replaced by the key followed by the given values, so models.launchSwitched
// with the model Inky reads 'models.launchSwitched Inky'. The language is fixed to English, which
// makes error_en win over error in the messages.
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('globalModelOnboarding', { handleAfterLaunch })
  vi.stubGlobal('controlPanelPage', panel)
  vi.stubGlobal('app', panel)
  vi.spyOn(modelStyleRuntime, 'syncSaved').mockResolvedValue({ success: true } as never)
  vi.spyOn(i18n, 'getLanguage').mockReturnValue('en-US')
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    [key, ...(typeof given === 'object' ? Object.values(given) : [])].join(' '),
  )
})

// Restoring puts the spied methods back, and clearing empties the call lists of handleAfterLaunch
// and enterControlPanel, which several tests count.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.clearAllMocks()
})

/**
 * Builds the journal lines of consecutive tries: load('糯米兔', 'Mochi') gives two lines, one for
 * each name in this order.
 */
const load = (...names: readonly string[]) => names.map(name => `loadModelViaApi ${name}`)
const start = ['launchAllModels', 'watch drive']
const prepare = ['prepareEncryptedRuntime', 'watch drive']
const isPrepared = { encryptedRuntimeStatus: { success: true, ready: true } }
/** Pretends that VTube Studio runs from the second check on. */
const whileClosed = () => ({ checkVtsRunning: [closed, running] })

describe('a launch does to VTube Studio only what is needed:', () => {
  // Where VTube Studio runs, the switch comes first and the preparation after it. Where it is
  // closed, the preparation comes first, because encrypted models are taken up at the start. In
  // the cancelled case the first preparation fails without stopping the launch, so a second one
  // follows the switch, and 'watch drive' appears after that one alone.
  test.each<[string, object, string[]]>([
    ['the encrypted models follow', {}, ['ensureVtsReady', ...load('Inky'), ...prepare]],
    ['the encrypted models are there already', isPrepared, ['ensureVtsReady', ...load('Inky')]],
    [
      'a closed one finds the encrypted models when it starts',
      whileClosed(),
      [...prepare, 'ensureVtsReady', ...load('Inky')],
    ],
    [
      'the user keeps old configurations, which need not stop this model',
      { ...whileClosed(), prepareEncryptedRuntime: [cancelled, ok] },
      ['prepareEncryptedRuntime', 'ensureVtsReady', ...load('Inky'), ...prepare],
    ],
    [
      'another VTube Studio uses the drive, which need not stop this model',
      { ...whileClosed(), prepareEncryptedRuntime: { success: false, reason: 'used_by_other_vts' } },
      ['prepareEncryptedRuntime', 'ensureVtsReady', ...load('Inky'), 'prepareEncryptedRuntime'],
    ],
    [
      'slow mode has no drive',
      { prepareEncryptedRuntime: { success: true, slow_mode: true } },
      ['ensureVtsReady', ...load('Inky'), 'prepareEncryptedRuntime'],
    ],
  ])('a plain model, and %s', async (_case, answers, expected) => {
    await launch(plain, answers)
    expect(deeds()).toEqual(expected)
    // The user sees the same two lines in every row, even where the preparation of the others was
    // cancelled or the drive belongs to another VTube Studio.
    expect(outcome()).toEqual(inky)
  })

  test('a plain model where there are no encrypted ones', async () => {
    // Without encrypted models on the page, a closed VTube Studio needs no preparation, and
    // ensureVtsReady is the one request before the switch.
    await launch(plain, whileClosed(), [plain])
    expect([deeds(), outcome()]).toEqual([['ensureVtsReady', ...load('Inky')], inky])
  })

  // The last column tells the two success messages apart: 'Switched' for a direct switch,
  // 'StartedAndSwitched' once a preparation or a start was involved. With isPrepared the second
  // round still happens, but the status says ready and no prepareEncryptedRuntime appears. A
  // runtime that is not ready ends the first round after one name, since the other name could not
  // do better.
  test.each<[string, object, string[], string]>([
    [
      'by its product name, then by its model name',
      { loadModelViaApi: [notListed, ok] },
      ['ensureVtsReady', ...load('糯米兔', 'Mochi')],
      'Switched',
    ],
    [
      'which is listed only at the second try',
      { ...isPrepared, loadModelViaApi: [notListed, notListed, ok] },
      ['ensureVtsReady', ...load('糯米兔', 'Mochi', '糯米兔')],
      'StartedAndSwitched',
    ],
    [
      'whose runtime comes up at once, whatever the other names are',
      { loadModelViaApi: [{ success: false, code: 'ENCRYPTED_RUNTIME_NOT_READY' }, ok] },
      ['ensureVtsReady', ...load('糯米兔'), ...prepare, ...load('糯米兔')],
      'StartedAndSwitched',
    ],
    ['together with VTube Studio', whileClosed(), [...start, ...load('糯米兔')], 'StartedAndSwitched'],
    [
      'with one more start when it was not taken up',
      { ...whileClosed(), loadModelViaApi: [notListed, notListed, ok] },
      [...start, ...load('糯米兔', 'Mochi'), 'stopModel', 'launchAllModels', ...load('糯米兔')],
      'StartedAndSwitched',
    ],
  ])('an encrypted model, %s', async (_case, answers, expected, told) => {
    await launch(encrypted, answers)
    expect(deeds()).toEqual(expected)
    // The message carries the model name Mochi even when the product name was the one that worked.
    expect(outcome()).toEqual(['on stage', `success models.launch${told} Mochi`])
  })

  test('a damaged file does not take the other models out of VTube Studio', async () => {
    // The start succeeds but lists the file of this model as corrupted. The launch then asks for a
    // preparation, whose DECRYPT_FAILED leads to the repair message. A second start would have
    // shown up as stopModel.
    await launch(encrypted, {
      ...whileClosed(),
      launchAllModels: { success: true, corrupted_files: [encrypted.path] },
      loadModelViaApi: notListed,
      prepareEncryptedRuntime: { ...failed, code: 'DECRYPT_FAILED' },
    })
    expect(deeds()).not.toContain('stopModel')
    expect(outcome()).toEqual(['warning models.repair.manualGlobal'])
  })
})

describe('after a launch the user knows what has become of', () => {
  // The code or the reason of a failure decides who explains it. VFS_START_FAILED and
  // dokan_not_installed lead to the drive dialog, PROJECTION_FILE_IN_USE to the warning about a
  // held file, and a bare failure to the general message. An empty list means that the user made
  // the choice himself and hears nothing more.
  test.each<[string, object, string[]]>([
    ['VTube Studio does not answer', { ensureVtsReady: failed }, ['error models.vtsApiNotReady broken']],
    ['he leaves the plugin API off', { ensureVtsReady: { ...failed, code: 'VTS_API_OFF' } }, []],
    [
      'the encrypted models do not come up',
      { checkVtsRunning: closed, prepareEncryptedRuntime: failed },
      ['error models.preparationFailed broken'],
    ],
    [
      'the drive does not come up',
      { checkVtsRunning: closed, prepareEncryptedRuntime: { ...failed, code: 'VFS_START_FAILED' } },
      ['drive dialog'],
    ],
    [
      'it is on stage, but the others fail',
      { prepareEncryptedRuntime: failed },
      ['on stage', 'warning models.switchedWithoutOthers broken'],
    ],
    [
      'it is on stage, but the drive fails: the dialog says both',
      { prepareEncryptedRuntime: { ...failed, reason: 'dokan_not_installed' } },
      ['on stage', 'drive dialog after Inky'],
    ],
    [
      'it is on stage, but another program holds a file: the success comes first',
      { prepareEncryptedRuntime: { ...failed, code: 'PROJECTION_FILE_IN_USE' } },
      [...inky, 'warning models.projectionFileInUse'],
    ],
    [
      'all is well, but another program may spoil a later one',
      { prepareEncryptedRuntime: { success: true, projection_file_in_use: true } },
      [...inky, 'warning models.projectionFileInUseRecovered'],
    ],
  ])('a plain model when %s', async (_case, answers, expected) => {
    await launch(plain, answers)
    expect(outcome()).toEqual(expected)
  })

  // Here the runtime is needed for the model itself, so a cancelled preparation ends the launch in
  // silence. In the row with [ok, failed] the first start works and the second does not. The Error
  // in the last row is thrown by the request and comes back through the catch of the launch.
  test.each<[string, object, string[]]>([
    ['he does not want VTube Studio to restart for it', { loadModelViaApi: notListed }, []],
    ['he stops the preparation', { loadModelViaApi: notListed, prepareEncryptedRuntime: cancelled }, []],
    ['he stops the start', { checkVtsRunning: closed, launchAllModels: cancelled }, []],
    [
      'another program holds a file open',
      { ...whileClosed(), launchAllModels: { success: true, projection_file_in_use: true } },
      ['on stage', 'success models.launchStartedAndSwitched Mochi', 'warning models.projectionFileInUseRecovered'],
    ],
    [
      'it is not taken up at the second start either',
      { ...whileClosed(), loadModelViaApi: notListed },
      ['error models.vtsStartedSwitchFailed unknown'],
    ],
    [
      'there is no second start',
      { ...whileClosed(), loadModelViaApi: notListed, launchAllModels: [ok, failed] },
      ['error models.recoveryFailed broken'],
    ],
    [
      'it cannot be started',
      { checkVtsRunning: closed, launchAllModels: { ...failed, error: '坏了', error_en: 'broken' } },
      ['error models.launchFailed broken'],
    ],
    [
      'its file is damaged',
      { checkVtsRunning: closed, launchAllModels: { ...failed, code: 'DECRYPT_FAILED' } },
      ['warning models.repair.manualGlobal'],
    ],
    [
      'the main process fails',
      { checkVtsRunning: closed, launchAllModels: new Error('gone') },
      ['error models.launchError gone'],
    ],
  ])('an encrypted model when %s', async (_case, answers, expected) => {
    await launch(encrypted, answers)
    expect(outcome()).toEqual(expected)
  })
})

test('VTube Studio restarts only once for its plugin API and the encrypted models', async () => {
  // One answer is queued for one question. The restart for the plugin API prepares the encrypted
  // models on the way, so a second question or a second preparation would break the expected
  // order.
  user.answers = ['restart']
  await launch(encrypted, { ensureVtsReady: [apiOff, ok] })
  expect(deeds()).toEqual(['ensureVtsReady', ...prepare, 'ensureVtsReady', ...load('糯米兔')])
})

describe('launching a deleted model restarts no VTube Studio:', () => {
  // Describes an empty stage, with no model and no items. On such a stage the restart goes ahead
  // without a question, so a launch that wrongly restarted would not be held back by the missing
  // answer and would show up in the deeds.
  const restart = {
    cpGetCurrentModel: { success: false, reason: 'no_model' },
    cpGetItems: { success: true, itemsInSceneCount: 0 },
  }

  test.each<[string, ModelCatalogEntry, object, string[], string]>([
    ['a plain one', plain, {}, [], 'plain Inky'],
    ['a plain one while VTube Studio is closed', plain, { checkVtsRunning: closed }, [], 'plain Inky'],
    ['an encrypted one', encrypted, {}, ['ensureVtsReady', ...load('糯米兔', 'Mochi')], 'bought Mochi'],
    [
      'an encrypted one while the API is off',
      encrypted,
      { ensureVtsReady: apiOff },
      ['ensureVtsReady'],
      'bought Mochi',
    ],
    ['an encrypted one while VTube Studio is closed', encrypted, { checkVtsRunning: closed }, [], 'bought Mochi'],
  ])('%s', async (_case, entry, answers, expected, told) => {
    // The page still lists the model, but the new scan of the catalog no longer does. A plain
    // model is missed before anything is asked of VTube Studio; a running one is first asked for
    // an encrypted model under both names.
    const scanModelCatalog = [encrypted, plain].filter(other => other !== entry)
    await launch(entry, { ...restart, loadModelViaApi: notListed, ...answers, scanModelCatalog: [scanModelCatalog] })
    expect([deeds(), outcome()]).toEqual([expected, [`warning models.deleted.${told}`]])
  })

  test('a model that can’t be looked for may still be there, so VTube Studio is restarted', async () => {
    // A failed scan proves nothing about the model. It must not be reported as deleted, so the
    // restart takes place.
    await launch(plain, { ...restart, loadModelViaApi: notListed, scanModelCatalog: new Error('no disk') }, [plain])
    expect(deeds()).toContain('launchAllModels')
  })
})

describe('a launch that waits for VTube Studio', () => {
  const loads = () => bridge.journal.filter(entry => entry.startsWith('loadModelViaApi')).length

  test('goes on while it is busy, and says that nothing has changed', async () => {
    // Tries at 0, 300 and so on up to 4800 ms make 17 for a name. Inky serves as both names, which
    // gives 34. The page holds no encrypted model, so no preparation adds further tries.
    await launch(plain, { loadModelViaApi: { success: false, code: 'BUSY', error: 'busy' } }, [plain])
    // Both names of the model are tried for 5 s, every 300 ms
    expect(loads()).toBe(34)
    expect(bridge.journal.at(-1)).toBe('warning models.vtsSwitchFailedRetry busy')
  })

  test('ends at once with a final answer', async () => {
    // A final answer ends the waiting for one name but not the round: each of the two names is
    // asked once.
    await launch(plain, { loadModelViaApi: { success: false, code: 'MODEL_LOAD_REJECTED_BY_VTS' } }, [plain])
    expect(loads()).toBe(2)
  })

  test.each([plain, encrypted])('ends when VTube Studio has accepted $name, but does not show it', async entry => {
    // An accepted model makes another name pointless, so there is a single try. The encrypted
    // model gets no preparation either, because the runtime was not what was lacking.
    await launch(entry, { loadModelViaApi: { success: false, code: 'MODEL_NOT_SHOWN', error: 'not shown' } })
    expect([loads(), outcome()]).toEqual([1, ['warning models.vtsSwitchFailedRetry not shown']])
  })

  test('ends for good, and without a word, when the user has ended it', async () => {
    // A cancelled switch ends the round after the first name and leads to neither a preparation
    // nor a message.
    await launch(plain, { loadModelViaApi: cancelled })
    expect([loads(), outcome()]).toEqual([1, []])
  })
})

// For the plain model, 5 opens the box, 10 checks the API and 20 announces the switch and its two
// tries. Then 50 announces the preparation twice and 85 the last switch and its try. For the
// encrypted one, 94 announces the second start, after which the bar goes back to 90.
test.each([
  ['a plain model', plain, { loadModelViaApi: [notListed, notListed, ok] }, [5, 10, 20, 20, 20, 50, 50, 85, 85]],
  [
    'an encrypted model that VTube Studio did not take up',
    encrypted,
    { checkVtsRunning: [closed, running], loadModelViaApi: [notListed, notListed, ok] },
    [0, 90, 90, 90, 94, 90, 90],
  ],
])('the progress bar shows how far %s is', async (_case, entry, answers, expected) => {
  const percents: number[] = []
  bridge.reset({ ...working, ...answers })
  const note = (_text: string, percent?: number | 'waiting') => void percents.push(Number(percent))
  // Opening and updating share one recorder, so the list shows both in their true order. A percent
  // that is no number would appear as NaN.
  const page = { ...fakePage([encrypted, plain]), showProgress: note, updateProgress: note }
  const launched = modelsLaunchModel(page, entry.path)
  await vi.runAllTimersAsync()
  await launched
  expect(percents).toEqual(expected)
})

test('a launch sends the folder, the edition and the way to start VTube Studio', async () => {
  await launch(encrypted, { checkVtsRunning: [closed, running] })
  // The two left out are mere questions. The last argument of launchAllModels is false for this
  // fresh start, while the restart further down expects true.
  expect(bridge.calls.filter(([name]) => !['checkVtsRunning', 'scanModelCatalog'].includes(String(name)))).toEqual([
    ['launchAllModels', 'D:\\VTS', true, true, false],
    ['loadModelViaApi', '糯米兔', 'D:\\VTS', true],
  ])
})

test('a launch goes on in the folder where VTube Studio was found instead', async () => {
  const moved = modelEntry('Inky', { path: 'E:\\VTS\\Inky' })
  bridge.reset({ ...working, validateAndFixVtsPath: { valid: true, fixed: true, path: 'E:\\VTS' } })
  const page = fakePage([plain])
  // Imitates a refresh after the move: the list now holds the model at its new path alone. The
  // launch was begun with the old path and must find the model again through the entry it
  // remembered.
  page.refreshModels = async () => Object.assign(page, { models: [moved] })
  const launched = modelsLaunchModel(page, plain.path)
  await vi.runAllTimersAsync()
  await launched
  expect(bridge.calls).toContainEqual(['loadModelViaApi', 'Inky', 'E:\\VTS', true])
  expect(configService.getVtsPath()).toBe('E:\\VTS')
})

// The columns are the folder, the verdict, whether the launch goes on and what the journal holds.
// A missing folder is refused before the bridge is asked.
test.each<[string, string | null, object, boolean, string[]]>([
  ['none', null, {}, false, ['warning models.pleaseSetVts']],
  ['a good one', 'D:\\VTS', { valid: true, path: 'D:\\VTS' }, true, []],
  ['one that was mended', 'D:\\VTS', { valid: true, fixed: true, path: 'E:\\VTS' }, true, ['refresh E:\\VTS']],
  ['one that the user could not mend', 'D:\\VTS', { valid: false, cancelled: true, error: 'x' }, false, []],
  ['one on a disconnected disk', 'D:\\VTS', { valid: false, mayReturn: true }, false, ['warning vts.diskAway']],
  ['one that could not be checked', 'D:\\VTS', { valid: false, error: 'x' }, false, ['error models.launchError x']],
])('a launch checks the folder of VTube Studio first: %s', async (_case, vtsPath, verdict, goesOn, told) => {
  bridge.reset({ validateAndFixVtsPath: verdict })
  const page: LaunchPage = { ...fakePage([plain]), vtsPath }
  // Notes the folder at the time of the refresh. 'refresh E:\VTS' thus shows that the mended path
  // was set before the models were read.
  page.refreshModels = async () => void bridge.journal.push(`refresh ${page.vtsPath}`)
  expect(await modelsValidateVtsPathBeforeLaunch(page)).toBe(goesOn)
  expect(bridge.journal).toEqual(told)
})

test('a launch whose folder went away meanwhile is no success', async () => {
  // The first check passes in modelsLaunchModel and the second fails in launchBy. A failure at the
  // first one would give undefined instead of a Result.
  bridge.reset({ ...working, validateAndFixVtsPath: [{ valid: true }, { valid: false, cancelled: true }] })
  expect(await modelsLaunchModel(fakePage([plain]), plain.path)).toEqual({ success: false })
})

test('a launch restarts VTube Studio for a model that it has not found yet', async () => {
  // With an empty stage nobody is asked about the restart, so no answer is queued. The name Inky
  // is tried twice, then VTube Studio starts anew and one more try succeeds. No drive is watched,
  // as the page has plain models alone.
  const emptyStage = {
    cpGetCurrentModel: { success: false, reason: 'no_model' },
    cpGetItems: { success: true, itemsInSceneCount: 0 },
  }
  await launch(plain, { ...emptyStage, loadModelViaApi: [notListed, notListed, ok] }, [plain])
  expect(deeds()).toEqual(['ensureVtsReady', ...load('Inky', 'Inky'), 'launchAllModels', ...load('Inky')])
  expect(outcome()).toEqual(['on stage', 'success models.launchStartedAndSwitched Inky'])
  expect(bridge.calls.find(([name]) => name === 'launchAllModels')?.at(-1)).toBe(true)
})

test('a user who has refused the plugin may try again until they cancel, and sees no error', async () => {
  const refused = { success: false, code: 'VTS_PERMISSION_REFUSED', error: 'denied' }
  // The first answer repeats the attempt and the second ends it, which makes two requests to
  // ensureVtsReady and no load.
  user.answers = [true, false]
  await launch(plain, { ensureVtsReady: refused }, [plain])
  expect([deeds(), outcome()]).toEqual([['ensureVtsReady', 'ensureVtsReady'], []])
})

test('a launch does not open the control panel if the user has left the page', async () => {
  Object.assign(panel, { currentPage: 'models' })
  // The user moves to the settings while the guide is still up. isWatched must give the state at
  // the time of the call and not the one from the start of the launch.
  handleAfterLaunch.mockImplementationOnce(async ({ isWatched }) => {
    Object.assign(panel, { currentPage: 'settings' })
    expect(isWatched()).toBe(false)
  })
  await launch(encrypted, { checkVtsRunning: running })
  expect(panel.enterControlPanel).not.toHaveBeenCalled()
})

test('a VTube Studio that was closed while the guide stood there stays closed', async () => {
  handleAfterLaunch.mockImplementationOnce(async () => void Object.assign(bridge.answers, { checkVtsRunning: closed }))
  await launch(encrypted, { checkVtsRunning: running })
  expect(panel.enterControlPanel).not.toHaveBeenCalled()
})

test('a click on the card of a removed model starts nothing', async () => {
  await launch(modelEntry('Gone'), {}, [plain])
  // The whole journal is compared, not a filtered part, so any deed besides the warning would fail
  // the test.
  expect(bridge.journal).toEqual(['warning models.gone'])
})

test.each([
  ['in a running VTube Studio', encrypted, running, 'encrypted'],
  ['with VTube Studio', encrypted, [closed, running], 'encrypted'],
  ['as a plain model', plain, running, 'plain'],
])(
  'who comes after the launch knows the kind of the model that started %s',
  async (_case, entry, state, sourceType) => {
    await launch(entry, { checkVtsRunning: state })
    // Exactly one call is expected, and it carries the model name, not the product name. The same
    // name must head the list of recent models.
    expect(handleAfterLaunch.mock.calls).toMatchObject([[{ modelName: entry.model_name, sourceType }]])
    expect(configService.getRecentModels()[0]).toBe(entry.model_name)
  },
)

test.each([
  ['opens', { currentPage: 'models', isActive: () => false }, 'livePresets', 1],
  ['keeps its tab where the user is in it already', { currentPage: 'models', isActive: () => true }, 'expressions', 0],
  [
    'stays away from a user who is at the settings',
    { currentPage: 'settings', isActive: () => false },
    'expressions',
    0,
  ],
])('after a launch the panel %s', async (_what, state, tab, openings) => {
  // The state is assigned in full for each row, since the object still holds what earlier tests
  // left in it. Just the first row changes the tab and opens the panel once.
  Object.assign(panel, { currentTab: 'expressions', ...state })
  await launch(plain, { checkVtsRunning: running })
  expect([panel.currentTab, panel.enterControlPanel.mock.calls.length]).toEqual([tab, openings])
})

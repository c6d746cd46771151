import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { i18n } from '../../services/i18n.ts'
import { modelStyleRuntime } from '../control-panel/model-styles/style-runtime.ts'
import { modelEntry } from './fake-models.ts'
import type { LaunchPage } from './launch-page.ts'
import { modelsLaunchModel, modelsValidateVtsPathBeforeLaunch } from './launch-road.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../utils/toast.ts', () => ({
  showSuccess: (text: string) => bridge.journal.push(`success ${text}`),
  showWarning: (text: string) => bridge.journal.push(`warning ${text}`),
  showError: (text: string) => bridge.journal.push(`error ${text}`),
}))

const user = vi.hoisted(() => ({ answers: [] as boolean[] }))
vi.mock('../../components/choice-dialog.ts', () => ({ showChoices: async () => user.answers.shift() }))

const plain = modelEntry('Inky')
const encrypted = modelEntry('mochi.dat', { source_type: 'encrypted', product_name: '糯米兔', model_name: 'Mochi' })

const ok = { success: true }
const running = { success: true, vts_running: true }
const closed = { success: true, vts_running: false }
const notListed = { success: false, code: 'MODEL_NOT_AVAILABLE_IN_VTS', error_en: 'unknown' }
const cancelled = { success: false, cancelled: true, error: 'User cancelled' }
const failed = { success: false, error: 'broken' }

const working = {
  validateAndFixVtsPath: { valid: true, path: 'D:\\VTS' },
  checkVtsRunning: running,
  encryptedRuntimeStatus: { success: true, ready: false },
  prepareEncryptedRuntime: ok,
  ensureVtsReady: ok,
  loadModelViaApi: ok,
  launchAllModels: ok,
  stopModel: ok,
}

function fakePage(models: readonly ModelCatalogEntry[]): LaunchPage {
  const note = (text: string) => () => void bridge.journal.push(text)
  return {
    models,
    vtsPath: 'D:\\VTS',
    showProgress() {},
    updateProgress() {},
    hideProgress() {},
    updateVtsPathDisplay() {},
    refreshModels: async () => {},
    startVfsHealthCheck: note('watch drive'),
    stopVfsHealthCheck() {},
    modelSwitched: note('on stage'),
    _showVfsFailureDialog: async (_result, _isGlobal, launched) =>
      note(`drive dialog${launched ? ` after ${launched.name}` : ''}`)(),
  }
}

async function launch(entry: ModelCatalogEntry, answers: object, models = [encrypted, plain]): Promise<string[]> {
  bridge.reset({ ...working, ...answers })
  const launched = modelsLaunchModel(fakePage(models), entry.path)
  await vi.runAllTimersAsync()
  await launched
  return bridge.journal
}

const inky = ['on stage', 'success models.launchSwitched Inky']

/** What comes after a launch. */
const handleAfterLaunch = vi.fn()
const panel = { currentTab: 'expressions', isActive: () => false, enterControlPanel: vi.fn() }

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
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.clearAllMocks()
})

const prepare = ['encryptedRuntimeStatus', 'prepareEncryptedRuntime']
const load = (name: string) => ['checkVtsRunning', `loadModelViaApi ${name}`]

describe('a plain model', () => {
  test.each<[string, object, string[]]>([
    [
      'in a running VTube Studio: the encrypted models follow',
      {},
      ['checkVtsRunning', 'ensureVtsReady', ...load('Inky'), ...prepare, 'watch drive', ...inky],
    ],
    [
      'with the encrypted models there already',
      { encryptedRuntimeStatus: { success: true, ready: true } },
      ['checkVtsRunning', 'ensureVtsReady', ...load('Inky'), 'encryptedRuntimeStatus', ...inky],
    ],
    [
      'in a closed VTube Studio: the encrypted models come first, so that it finds them',
      { checkVtsRunning: [closed, running] },
      ['checkVtsRunning', ...prepare, 'watch drive', 'ensureVtsReady', ...load('Inky'), ...inky],
    ],
    [
      'although the user keeps the old configurations',
      { checkVtsRunning: [closed, running], prepareEncryptedRuntime: [cancelled, ok] },
      ['checkVtsRunning', ...prepare, 'ensureVtsReady', ...load('Inky'), ...prepare, 'watch drive', ...inky],
    ],
    [
      'in slow mode, which has no drive',
      { prepareEncryptedRuntime: { success: true, slow_mode: true } },
      ['checkVtsRunning', 'ensureVtsReady', ...load('Inky'), ...prepare, ...inky],
    ],
    [
      'without a VTube Studio that answers',
      { ensureVtsReady: failed },
      ['checkVtsRunning', 'ensureVtsReady', 'error VTS API 未就绪: broken'],
    ],
    [
      'without the runtime',
      { checkVtsRunning: closed, prepareEncryptedRuntime: failed },
      ['checkVtsRunning', ...prepare, 'error 准备加密模型链路失败: broken'],
    ],
    [
      'without the drive',
      { checkVtsRunning: closed, prepareEncryptedRuntime: { ...failed, code: 'VFS_START_FAILED' } },
      ['checkVtsRunning', ...prepare, 'drive dialog'],
    ],
    [
      'switched, but the runtime fails afterwards',
      { prepareEncryptedRuntime: failed },
      [
        'checkVtsRunning',
        'ensureVtsReady',
        ...load('Inky'),
        ...prepare,
        'on stage',
        'warning 模型已切换，但加密模型链路准备失败：broken',
      ],
    ],
    [
      'switched, but without the drive: the dialog says both',
      { prepareEncryptedRuntime: { ...failed, reason: 'dokan_not_installed' } },
      ['checkVtsRunning', 'ensureVtsReady', ...load('Inky'), ...prepare, 'on stage', 'drive dialog after Inky'],
    ],
    [
      'switched, but with a file that another program holds: the success comes first',
      { prepareEncryptedRuntime: { ...failed, code: 'PROJECTION_FILE_IN_USE' } },
      ['checkVtsRunning', 'ensureVtsReady', ...load('Inky'), ...prepare, ...inky, 'warning models.projectionFileInUse'],
    ],
  ])('%s', async (_case, answers, expected) => {
    expect(await launch(plain, answers)).toEqual(expected)
  })

  test('needs no runtime where there are no encrypted models', async () => {
    expect(await launch(plain, { checkVtsRunning: [closed, running] }, [plain])).toEqual([
      'checkVtsRunning',
      'ensureVtsReady',
      ...load('Inky'),
      ...inky,
    ])
  })
})

test('a VTube Studio that runs from another folder does not count', async () => {
  await launch(encrypted, {})
  const asked = bridge.calls.filter(([name]) => name === 'checkVtsRunning')
  expect(new Set(asked.map(([, folder]) => folder))).toEqual(new Set(['D:\\VTS']))
})

describe('an encrypted model', () => {
  test.each<[string, object, string[]]>([
    [
      'in a running VTube Studio: by its product name, then by its model name',
      { loadModelViaApi: [notListed, ok] },
      [
        'checkVtsRunning',
        'checkVtsRunning',
        'ensureVtsReady',
        ...load('糯米兔'),
        ...load('Mochi'),
        'on stage',
        'success models.launchSwitched Mochi',
      ],
    ],
    [
      'that VTube Studio lists only at the second try, with the runtime there already',
      { loadModelViaApi: [notListed, notListed, ok], encryptedRuntimeStatus: { success: true, ready: true } },
      [
        'checkVtsRunning',
        'checkVtsRunning',
        'ensureVtsReady',
        ...load('糯米兔'),
        ...load('Mochi'),
        'encryptedRuntimeStatus',
        ...load('糯米兔'),
        'on stage',
        'success models.launchStartedAndSwitched Mochi',
      ],
    ],
    [
      'whose runtime is not there yet: it comes up at once, whatever the other names are',
      { loadModelViaApi: [{ success: false, code: 'ENCRYPTED_RUNTIME_NOT_READY' }, ok] },
      [
        'checkVtsRunning',
        'checkVtsRunning',
        'ensureVtsReady',
        ...load('糯米兔'),
        ...prepare,
        'watch drive',
        ...load('糯米兔'),
        'on stage',
        'success models.launchStartedAndSwitched Mochi',
      ],
    ],
    [
      'that VTube Studio would have to restart for, which its user does not want in front of viewers',
      { loadModelViaApi: notListed },
      [
        'checkVtsRunning',
        'checkVtsRunning',
        'ensureVtsReady',
        ...load('糯米兔'),
        ...load('Mochi'),
        ...prepare,
        'watch drive',
        ...load('糯米兔'),
        ...load('Mochi'),
        'cpGetCurrentModel',
      ],
    ],
    [
      'with a preparation that the user stops, who has to be told nothing',
      { loadModelViaApi: notListed, prepareEncryptedRuntime: cancelled },
      ['checkVtsRunning', 'checkVtsRunning', 'ensureVtsReady', ...load('糯米兔'), ...load('Mochi'), ...prepare],
    ],
    [
      'with VTube Studio, which is closed',
      { checkVtsRunning: [closed, running] },
      [
        'checkVtsRunning',
        'launchAllModels',
        'watch drive',
        ...load('糯米兔'),
        'on stage',
        'success models.launchStartedAndSwitched Mochi',
      ],
    ],
    [
      'with a file that another program holds open',
      { checkVtsRunning: [closed, running], launchAllModels: { success: true, projection_file_in_use: true } },
      [
        'checkVtsRunning',
        'launchAllModels',
        'watch drive',
        ...load('糯米兔'),
        'on stage',
        'success models.launchStartedAndSwitched Mochi',
        'warning models.projectionFileInUseRecovered',
      ],
    ],
    [
      'with one more start when VTube Studio did not take it up, and only one',
      { checkVtsRunning: [closed, running], loadModelViaApi: notListed },
      [
        'checkVtsRunning',
        'launchAllModels',
        'watch drive',
        ...load('糯米兔'),
        ...load('Mochi'),
        'stopModel',
        'launchAllModels',
        ...load('糯米兔'),
        ...load('Mochi'),
        'error models.vtsStartedSwitchFailed unknown',
      ],
    ],
    [
      'without the second start',
      { checkVtsRunning: [closed, running], loadModelViaApi: notListed, launchAllModels: [ok, failed] },
      [
        'checkVtsRunning',
        'launchAllModels',
        'watch drive',
        ...load('糯米兔'),
        ...load('Mochi'),
        'stopModel',
        'launchAllModels',
        'error 自动恢复失败: broken',
      ],
    ],
    [
      'that cannot be started',
      { checkVtsRunning: closed, launchAllModels: { ...failed, error: '坏了', error_en: 'broken' } },
      ['checkVtsRunning', 'launchAllModels', 'error 启动失败: 坏了'],
    ],
    [
      'that the user stops',
      { checkVtsRunning: closed, launchAllModels: cancelled },
      ['checkVtsRunning', 'launchAllModels'],
    ],
    [
      'whose file is damaged',
      { checkVtsRunning: closed, launchAllModels: { ...failed, code: 'DECRYPT_FAILED' } },
      ['checkVtsRunning', 'launchAllModels', 'warning models.repair.manualGlobal'],
    ],
    [
      'whose file is damaged while the others came up: VTube Studio keeps running',
      {
        checkVtsRunning: [closed, running],
        launchAllModels: { success: true, corrupted_files: [encrypted.path] },
        loadModelViaApi: notListed,
        prepareEncryptedRuntime: { ...failed, code: 'DECRYPT_FAILED' },
      },
      [
        'checkVtsRunning',
        'launchAllModels',
        'watch drive',
        ...load('糯米兔'),
        ...load('Mochi'),
        ...prepare,
        'warning models.repair.manualGlobal',
      ],
    ],
    [
      'when the main process fails',
      { checkVtsRunning: closed, launchAllModels: new Error('gone') },
      ['checkVtsRunning', 'launchAllModels', 'error 启动出错: gone'],
    ],
  ])('%s', async (_case, answers, expected) => {
    expect(await launch(encrypted, answers)).toEqual(expected)
  })
})

describe('waiting for VTube Studio', () => {
  const loads = () => bridge.journal.filter(entry => entry.startsWith('loadModelViaApi')).length

  test('goes on while it is busy, and says that nothing has changed', async () => {
    await launch(plain, { loadModelViaApi: { success: false, code: 'BUSY', error: 'busy' } }, [plain])
    // 5 s for each of the two tries, 300 ms apart
    expect(loads()).toBe(34)
    expect(bridge.journal.at(-1)).toBe('warning models.vtsSwitchFailedRetry busy')
  })

  test('ends at once with a final answer', async () => {
    await launch(plain, { loadModelViaApi: { success: false, code: 'MODEL_LOAD_REJECTED_BY_VTS' } }, [plain])
    expect(loads()).toBe(2)
  })

  test('ends for good, and without a word, when the user has ended it', async () => {
    await launch(plain, { loadModelViaApi: cancelled })
    expect(bridge.journal.slice(-2)).toEqual(load('Inky'))
  })
})

test.each([
  ['a plain model', plain, { loadModelViaApi: [notListed, notListed, ok] }, [5, 10, 20, 20, 20, 50, 50, 85, 85]],
  [
    'an encrypted model that VTube Studio did not take up',
    encrypted,
    { checkVtsRunning: [closed, running], loadModelViaApi: [notListed, notListed, ok] },
    [0, 90, 90, 90, 94, 90, 90],
  ],
])('the bar tells how far %s is', async (_case, entry, answers, expected) => {
  const percents: number[] = []
  bridge.reset({ ...working, ...answers })
  const note = (_text: string, percent?: number | 'waiting') => void percents.push(Number(percent))
  const page = { ...fakePage([encrypted, plain]), showProgress: note, updateProgress: note }
  const launched = modelsLaunchModel(page, entry.path)
  await vi.runAllTimersAsync()
  await launched
  expect(percents).toEqual(expected)
})

test('the requests carry the folder, the edition and the way to start', async () => {
  await launch(encrypted, { checkVtsRunning: [closed, running] })
  expect(bridge.calls.filter(([name]) => name !== 'checkVtsRunning')).toEqual([
    ['launchAllModels', 'D:\\VTS', true, true, false],
    ['loadModelViaApi', '糯米兔', 'D:\\VTS', true],
  ])
})

test('the launch goes on when the folder was mended', async () => {
  const moved = modelEntry('Inky', { path: 'E:\\VTS\\Inky' })
  bridge.reset({ ...working, validateAndFixVtsPath: { valid: true, fixed: true, path: 'E:\\VTS' } })
  const page = fakePage([plain])
  page.refreshModels = async () => Object.assign(page, { models: [moved] })
  const launched = modelsLaunchModel(page, plain.path)
  await vi.runAllTimersAsync()
  await launched
  expect(bridge.calls).toContainEqual(['loadModelViaApi', 'Inky', 'E:\\VTS', true])
})

test.each<[string, string | null, object, boolean, string[]]>([
  ['none', null, {}, false, ['warning models.pleaseSetVts']],
  ['a good one', 'D:\\VTS', { valid: true, path: 'D:\\VTS' }, true, []],
  ['one that was mended', 'D:\\VTS', { valid: true, fixed: true, path: 'E:\\VTS' }, true, ['refresh E:\\VTS']],
  ['one that the user could not mend', 'D:\\VTS', { valid: false, cancelled: true, error: 'x' }, false, []],
  ['one that could not be checked', 'D:\\VTS', { valid: false, error: 'x' }, false, ['error 启动出错: x']],
])('the folder before a launch: %s', async (_case, vtsPath, verdict, goesOn, told) => {
  bridge.reset({ validateAndFixVtsPath: verdict })
  const page: LaunchPage = { ...fakePage([plain]), vtsPath }
  page.refreshModels = async () => void bridge.journal.push(`refresh ${page.vtsPath}`)
  expect(await modelsValidateVtsPathBeforeLaunch(page)).toBe(goesOn)
  expect(bridge.journal).toEqual(told)
})

test('a launch whose folder went away meanwhile is no success', async () => {
  bridge.reset({ ...working, validateAndFixVtsPath: [{ valid: true }, { valid: false, cancelled: true }] })
  expect(await modelsLaunchModel(fakePage([plain]), plain.path)).toEqual({ success: false })
})

test('a model that VTube Studio has not found yet takes a restart', async () => {
  const emptyStage = {
    cpGetCurrentModel: { success: false, error: 'No model loaded' },
    cpGetItems: { success: true, itemsInSceneCount: 0 },
  }
  const journal = await launch(plain, { ...emptyStage, loadModelViaApi: [notListed, notListed, ok] }, [plain])
  expect(journal.filter(act => !act.startsWith('cp'))).toEqual([
    'checkVtsRunning',
    'ensureVtsReady',
    ...load('Inky'),
    ...load('Inky'),
    'launchAllModels',
    ...load('Inky'),
    'on stage',
    'success models.launchStartedAndSwitched Inky',
  ])
  expect(bridge.calls.find(([name]) => name === 'launchAllModels')?.at(-1)).toBe(true)
})

test('who has not let the launcher in by mistake is asked until he gives up, and reads no error', async () => {
  const refused = { success: false, code: 'VTS_PERMISSION_REFUSED', error: 'denied' }
  user.answers = [true, false]
  const journal = await launch(plain, { ensureVtsReady: refused }, [plain])
  expect(journal).toEqual(['checkVtsRunning', 'ensureVtsReady', 'checkVtsRunning', 'ensureVtsReady'])
})

test('whoever has gone to another page during the launch stays there', async () => {
  Object.assign(panel, { currentPage: 'models' })
  handleAfterLaunch.mockImplementationOnce(async ({ isWatched }) => {
    Object.assign(panel, { currentPage: 'settings' })
    expect(isWatched()).toBe(false)
  })
  await launch(encrypted, { checkVtsRunning: running })
  expect(panel.enterControlPanel).not.toHaveBeenCalled()
})

test('a card whose model has gone starts nothing', async () => {
  expect(await launch(modelEntry('Gone'), {}, [plain])).toEqual(['warning 未找到目标模型'])
})

test.each([
  ['in a running VTube Studio', encrypted, running, 'encrypted'],
  ['with VTube Studio', encrypted, [closed, running], 'encrypted'],
  ['as a plain model', plain, running, 'plain'],
])(
  'who comes after the launch knows the kind of the model that started %s',
  async (_case, entry, state, sourceType) => {
    await launch(entry, { checkVtsRunning: state })
    expect(handleAfterLaunch.mock.calls).toMatchObject([[{ modelName: entry.model_name, sourceType }]])
  },
)

test.each([
  [false, 'livePresets'],
  [true, 'expressions'],
])('after a launch the panel opens; where the user is in it already (%s), his tab stays', async (isOpen, tab) => {
  Object.assign(panel, { currentTab: 'expressions', isActive: () => isOpen })
  await launch(plain, { checkVtsRunning: running })
  expect([panel.currentTab, panel.enterControlPanel.mock.calls.length]).toEqual([tab, isOpen ? 0 : 1])
})

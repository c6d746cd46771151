import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { showChoices } from '../../components/choice-dialog.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { modelsFindProjectionFileInUseWarning, modelsMaybeHandleDatRepair } from './repair.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../components/choice-dialog.ts', () => ({ showChoices: vi.fn() }))
vi.mock('../../utils/toast.ts')

const page = { vtsPath: 'D:\\VTS', refreshModels: async () => bridge.journal.push('refresh') }
const file = (name: string, members = {}) => ({
  path: `D:\\VTS\\${name}.dat`,
  full_decrypt_failed: true,
  product_name: name,
  ...members,
})
const damaged = (...files: object[]) => ({ success: false, code: 'ALL_DAT_CORRUPTED', repairable_dat_files: files })

beforeEach(() => {
  bridge.reset({ repairCorruptedModel: { success: true } })
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    [key, ...(typeof given === 'object' ? Object.values(given) : [])].join(' '),
  )
})

afterEach(() => vi.restoreAllMocks())

function inEdition(edition: 'cn' | 'global', agrees = true): void {
  vi.spyOn(features, 'isGlobal').mockReturnValue(edition === 'global')
  vi.mocked(showChoices).mockResolvedValue(agrees)
}

test('the global edition names damaged models by their files and their cards', async () => {
  inEdition('global')
  const files = [file('Beta', { model_name: 'beta' }), file('alpha.dat', { model_name: 'Lumen' })]
  expect(await modelsMaybeHandleDatRepair(page, damaged(...files))).toBe(true)
  expect(bridge.journal).toEqual(['warning models.repair.manualGlobalFiles   • alpha（Lumen）.dat\n  • Beta.dat'])
})

test.each<[string, object[], boolean, unknown, string[]]>([
  [
    'repairs each file once',
    [file('A'), file('A', { path: 'd:\\vts\\a.DAT' }), file('B')],
    true,
    { success: true },
    ['repairCorruptedModel', 'repairCorruptedModel', 'refresh', 'success models.repair.complete'],
  ],
  [
    'stops at a file that must be downloaded by hand',
    [file('A'), file('B')],
    true,
    { success: false, manual_redownload: true },
    ['repairCorruptedModel', 'warning models.repair.manualGlobalFiles   • A.dat'],
  ],
  [
    'says why a repair failed',
    [file('A')],
    true,
    { success: false, error: '离线' },
    ['repairCorruptedModel', 'error models.repair.failed 离线'],
  ],
  ['does nothing without the user’s consent', [file('A')], false, null, []],
  [
    'offers no repair for a file that nobody can identify',
    [file('A', { full_decrypt_failed: false })],
    true,
    null,
    ['warning models.repair.manualGlobal'],
  ],
])('after a launch with damaged models, the Chinese edition %s', async (_case, files, agrees, answer, expected) => {
  inEdition('cn', agrees)
  bridge.answers.repairCorruptedModel = answer
  expect(await modelsMaybeHandleDatRepair(page, damaged(...files))).toBe(true)
  expect(bridge.journal).toEqual(expected)
})

test('a failure without a damaged model offers no repair', async () => {
  expect(await modelsMaybeHandleDatRepair(page, { success: false, code: 'VFS_START_FAILED' })).toBe(false)
})

test.each([
  [{ warning_code: 'PROJECTION_FILE_IN_USE_RECOVERED' }, true],
  [{ repair_result: { projection: { projection_file_in_use: true } } }, true],
  [{ projection_file_in_use: 'no' }, false],
])('the backend reports a file that another program holds with %j: %s', (result, expected) => {
  expect(Boolean(modelsFindProjectionFileInUseWarning(result))).toBe(expected)
})

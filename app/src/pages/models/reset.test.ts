/*
 * Runs the reset functions against a fake bridge and compares its journal, which lists backend
 * calls and user messages in the order they happen. The dialogs are replaced by fixed answers, so
 * each case follows one path from the user's choice to the final message. Translated texts become
 * their key plus values, which lets a case check both the chosen text and its numbers without any
 * language file.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { showMessageBox } from '../../components/message-box.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { dialogManager } from '../../utils/dialog-manager.ts'
import { modelEntry } from './fake-models.ts'
import type { LaunchPage } from './launch-page.ts'
import { modelsResetAll, modelsResetModelCache } from './reset.ts'

/**
 * Hoisted because static imports run before ordinary code in a module: the fake bridge has to be
 * loaded before the modules under test.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../components/message-box.ts', () => ({ showMessageBox: vi.fn() }))
vi.mock('../../utils/toast.ts')

/**
 * Only the members that a reset touches. Stopping the health check writes to the journal, so that
 * a case can prove it comes before the backend call.
 */
const page = {
  vtsPath: 'D:\\VTS',
  models: [modelEntry('mochi_v2', { source_type: 'encrypted', model_name: 'Mochi' })],
  showProgress() {},
  updateProgress() {},
  hideProgress() {},
  stopVfsHealthCheck: () => bridge.journal.push('stop drive watch'),
} as unknown as LaunchPage

beforeEach(() => {
  vi.useFakeTimers()
  // Values follow the key in the order of the object passed in: `{ removed: 4, changed: 2 }` gives
  // 'models.reset.hotkeysCleaned 4 2'.
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    [key, ...(typeof given === 'object' ? Object.values(given) : [])].join(' '),
  )
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The work has already started when it is passed in. Timers must run before it is awaited, since a
 * successful reset pauses for half a second and fake time doesn't advance by itself.
 */
async function finish(work: Promise<unknown>): Promise<readonly string[]> {
  await vi.runAllTimersAsync()
  await work
  return bridge.journal
}

test.each<[string, boolean, object, string[]]>([
  ['not without consent', false, {}, []],
  [
    'with all that it has done',
    true,
    { success: true, old_launcher_cleaned: 2, recovery_backup: 'D:\\backup' },
    [
      'resetModel',
      'success models.reset.oneDone Mochi\n\nmodels.reset.oldLauncherCleaned 2\n\n' +
        'models.reset.backup D:\\backup\n\nmodels.reset.launchAgain',
    ],
  ],
  ['with a failure', true, { success: false, error: '占用' }, ['resetModel', 'warning models.reset.failed 占用']],
])('resets one model: %s', async (_case, agrees, answer, expected) => {
  bridge.reset({ resetModel: answer })
  vi.mocked(showMessageBox).mockResolvedValue(agrees)
  expect(await finish(modelsResetModelCache(page, 'Mochi'))).toEqual(expected)
})

test('the question before a reset calls the model as its card does', async () => {
  vi.spyOn(features, 'isEnabled').mockReturnValue(true)
  bridge.reset({ resetModel: { success: true } })
  vi.mocked(showMessageBox).mockResolvedValue(true)
  const models = [{ product_name: '糯米兔', model_name: 'Mochi' } as ModelCatalogEntry]
  await finish(modelsResetModelCache({ ...page, models }, 'Mochi'))
  expect(showMessageBox).toHaveBeenLastCalledWith(expect.objectContaining({ text: 'models.reset.askOne 糯米兔' }))
  // The product name is for the question only; the backend still gets the name that the caller
  // passed.
  expect(bridge.calls[0]).toContain('Mochi')
})

test.each<[string, Record<string, string | boolean> | null, Record<string, unknown>, string[]]>([
  ['not without consent', null, {}, []],
  [
    'with the hotkeys of other models',
    { cleanVtubeHotkeys: true },
    { resetAll: { success: true, vtube_hotkeys_cleaned: { removed: 4, changed: 2, errors: ['x'] } } },
    [
      'stop drive watch',
      'resetAll',
      'success models.reset.allDone\n\nmodels.reset.hotkeysCleaned 4 2\nmodels.reset.hotkeysLeft 1',
    ],
  ],
  [
    'back to the previous version, without another question',
    { cleanVtubeHotkeys: false, dialogAction: 'restorePrevious' },
    { restorePreviousModels: { success: true, mode: 'previous_restored_partial', restored_count: 3 } },
    [
      'stop drive watch',
      'restorePreviousModels',
      'success models.reset.partlyRestored 3 0\n\nmodels.reset.canBeUndone',
    ],
  ],
  [
    'but takes back the last reset, by the names of the cards',
    { dialogAction: 'restorePrevious' },
    { restorePreviousModels: { success: true, mode: 'reset_undone', restored_models: ['mochi_v2'] } },
    ['stop drive watch', 'restorePreviousModels', 'success models.reset.undone Mochi'],
  ],
])('resets all models: %s', async (_case, answer, answers, expected) => {
  // A null answer stands for a cancelled dialog, after which neither the health check nor the
  // backend may be touched.
  bridge.reset(answers)
  vi.spyOn(dialogManager, 'show').mockResolvedValue(answer)
  const updateProgress = vi.spyOn(page, 'updateProgress')
  expect(await finish(modelsResetAll(page))).toEqual(expected)
  // Users who want their changes back must not read that their models were reset
  const end = answer?.dialogAction ? 'models.reset.restoreComplete' : 'progress.resetComplete'
  // Exactly one update is expected, the jump to 100 after success. A cancelled dialog must cause
  // none.
  expect(updateProgress.mock.calls).toEqual(answer ? [[end, 100]] : [])
  // The journal holds only the names of calls, so the arguments are checked here.
  if (answer?.cleanVtubeHotkeys) expect(bridge.calls).toContainEqual(['resetAll', 'D:\\VTS', true, true])
})

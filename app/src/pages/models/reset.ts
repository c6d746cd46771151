/*
 * Resets one model or all of them, or restores the previous state, once the user has agreed. Each
 * exported function asks its question, then describes its operation as a `Reset` and hands it to
 * `runWithProgress`, which calls the backend and turns the answer into one message. The small
 * functions at the end read optional fields of that answer and return empty text for what is
 * absent. Restoring also uses the backup path stored by `v1-return.ts`: it goes to the backend and
 * is forgotten after success.
 */
import { delay } from '../../../../shared/async/time-limit.ts'
import { isRecord, textOf } from '../../../../shared/records.ts'
import type { AnyAnswer } from '../../../../shared/results.ts'
import { showMessageBox } from '../../components/message-box.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { dialogManager } from '../../utils/dialog-manager.ts'
import { raiseWindow } from '../../utils/raise-window.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { renewWindowsStartup } from '../settings/windows-startup.ts'
import { modelsNameMatches } from './launch-decisions.ts'
import type { LaunchPage } from './launch-page.ts'
import { getModelDisplayName, getModelsFeatureFlags } from './models-renderers.ts'
import type { Task } from './progress-box.ts'
import { modelsResultReason } from './result-reason.ts'
import { forgetResetForV1, resetForV1 } from './v1-return.ts'

/** Resets one model after a question, so that the next launch reads its model file again. */
export async function modelsResetModelCache(page: LaunchPage, model: string): Promise<void> {
  void raiseWindow()
  // A model that is not in the list can still be reset: the question then shows the name as given,
  // and the progress box gets no image.
  const entry = page.models.find(known => modelsNameMatches(known, model))
  const name = entry ? getModelDisplayName(entry, getModelsFeatureFlags()) : model
  const agreed = await showMessageBox({
    text: i18n.t('models.reset.askOne', { model: name }),
    confirmText: i18n.t('model.resetCache'),
    cancelText: i18n.t('dialog.cancel'),
  })
  if (!agreed) return
  await runWithProgress(page, {
    task: { title: () => i18n.t('model.resetCache'), name, image: entry?.iconBase64 },
    text: i18n.t('progress.resettingModel'),
    percent: 20,
    done: 'progress.resetComplete',
    // Sends `model`, not `name`, since the display name may differ from what the backend knows.
    run: folder => apiService.resetModel(model, folder),
    // Without `old_launcher_cleaned`, `Number(undefined)` is NaN, and NaN > 0 is false, so that
    // paragraph stays empty and is dropped later. A count of 2 adds the paragraph with 2.
    describe: result => [
      i18n.t('models.reset.oneDone', { model: name }),
      Number(result.old_launcher_cleaned) > 0
        ? i18n.t('models.reset.oldLauncherCleaned', { count: Number(result.old_launcher_cleaned) })
        : '',
      backupIn(result),
      i18n.t('models.reset.launchAgain'),
    ],
    failed: 'models.reset.failed',
    showFailure: showWarning,
  })
}

/** Resets all models after a question. The dialog also offers to restore the previous state instead. */
export async function modelsResetAll(page: LaunchPage): Promise<void> {
  if (!page.vtsPath) return showWarning(i18n.t('models.pleaseSetVts'))
  void raiseWindow()
  const answer = await dialogManager.show({
    title: i18n.t('models.reset.title'),
    message: i18n.t('models.reset.askAll'),
    fields: [
      {
        name: 'cleanVtubeHotkeys',
        type: 'checkbox',
        label: i18n.t('models.reset.cleanHotkeys'),
        // Clearing the checkbox is accepted at once. Ticking it asks a second question and returns
        // the promise of that answer.
        onChange: checked => checked === false || confirmHotkeyCleanup(),
      },
    ],
    secondaryText: i18n.t('models.reset.restorePrevious'),
    secondaryValue: 'restorePrevious',
    confirmText: i18n.t('models.reset.title'),
    cancelText: i18n.t('dialog.cancel'),
  })
  if (!answer) return
  // Pressing the secondary button already counts as consent, so no second question follows. The
  // checkbox has no effect on this path.
  if (answer.dialogAction === 'restorePrevious') return modelsRestorePrevious(page, { skipConfirmation: true })
  // Comes after the last way to cancel, so that a user who backs out keeps the health check
  // running.
  page.stopVfsHealthCheck()
  await runWithProgress(page, {
    task: { title: () => i18n.t('models.reset.title') },
    text: i18n.t('progress.resettingModel'),
    percent: 50,
    done: 'progress.resetComplete',
    // Strict comparison: hotkeys are cleaned only when the field is really true, not when it is
    // absent.
    run: folder => apiService.resetAll(folder, answer.cleanVtubeHotkeys === true),
    describe: result => [i18n.t('models.reset.allDone'), backupIn(result), cleanedHotkeysIn(result)],
    failed: 'models.reset.failed',
    showFailure: showError,
  })
}

/**
 * Goes back to the state before the last reset; depending on the mode in the answer, it may
 * instead have undone that reset or an earlier restore. Pass `skipConfirmation` only where the
 * user has already chosen this in another dialog.
 */
export async function modelsRestorePrevious(page: LaunchPage, { skipConfirmation = false } = {}): Promise<void> {
  void raiseWindow()
  const agreed =
    skipConfirmation ||
    (await showMessageBox({
      text: i18n.t('models.reset.askRestore'),
      confirmText: i18n.t('models.reset.restorePrevious'),
      cancelText: i18n.t('dialog.cancel'),
    }))
  if (!agreed) return
  page.stopVfsHealthCheck()
  const isRestored = await runWithProgress(page, {
    task: { title: () => i18n.t('models.reset.restorePrevious') },
    text: i18n.t('models.reset.restoring'),
    percent: 40,
    done: 'models.reset.restoreComplete',
    // The stored path is read when the backend is called. It is empty when no switch to V1 has
    // left a backup.
    run: folder => apiService.restorePreviousModels(folder, resetForV1()),
    describe: result => restoredIn(result, page.models),
    failed: 'models.reset.restoreFailed',
    showFailure: showError,
  })
  // After a failure the path must stay stored, or the changes could no longer be offered for
  // restoring at a later start.
  if (isRestored) forgetResetForV1()
}

/**
 * What differs between the three operations. The order of progress, message and clean-up is the
 * same for all and belongs to `runWithProgress`.
 */
interface Reset {
  readonly task: Task
  readonly text: string
  readonly percent: number
  /** Text key of the last progress message. */
  readonly done: string
  /**
   * Gets an empty string when the page has no folder.
   */
  run(folder: string): Promise<AnyAnswer>
  /** Paragraphs of the success message. Empty ones are left out. */
  describe(result: AnyAnswer): readonly string[]
  /** Text key of the failure message. */
  readonly failed: string
  showFailure(message: string): void
}

/** Returns true if the reset has succeeded. */
async function runWithProgress(page: LaunchPage, reset: Reset): Promise<boolean> {
  // The progress box appears before the backend call and is hidden before the final message,
  // whether the operation succeeds or not.
  page.showProgress(reset.text, reset.percent, reset.task)
  const result = await reset.run(page.vtsPath ?? '')
  // The full bar stays visible for half a second. A failure skips this, so the box never claims
  // 100 percent for it.
  if (result.success) {
    page.updateProgress(i18n.t(reset.done), 100)
    await delay(500)
  }
  page.hideProgress()
  // The reset has stopped the runtime that Light Mode keeps ready
  if (result.success) void renewWindowsStartup()
  // Dropping empty paragraphs first avoids stray blank lines: ['done', '', 'again'] becomes
  // 'done', one blank line, 'again'.
  if (result.success) showSuccess(reset.describe(result).filter(Boolean).join('\n\n'))
  else reset.showFailure(i18n.t(reset.failed, { reason: modelsResultReason(result) }))
  return result.success
}

function confirmHotkeyCleanup(): Promise<boolean> {
  return showMessageBox({
    text: i18n.t('models.reset.askHotkeys'),
    confirmText: i18n.t('dialog.confirm'),
    cancelText: i18n.t('dialog.cancel'),
  })
}

function backupIn({ recovery_backup: backup }: AnyAnswer): string {
  // Without a backup path the empty text itself is returned, and the paragraph is dropped.
  return textOf(backup) && i18n.t('models.reset.backup', { path: textOf(backup) })
}

/**
 * With `{ removed: 4, changed: 2, errors: ['x'] }` the first line tells 4 and 2, and a second line
 * tells that 1 is left. A single line break keeps both in one paragraph. Missing counts become 0.
 */
function cleanedHotkeysIn({ vtube_hotkeys_cleaned: cleaned }: AnyAnswer): string {
  if (!isRecord(cleaned)) return ''
  const { removed, changed, errors } = cleaned
  const text = i18n.t('models.reset.hotkeysCleaned', { removed: Number(removed ?? 0), changed: Number(changed ?? 0) })
  const count = Array.isArray(errors) ? errors.length : 0
  return count > 0 ? `${text}\n${i18n.t('models.reset.hotkeysLeft', { count })}` : text
}

/**
 * Chooses the text by `mode`. The two undo modes come first because they return without counts and
 * without the hint that the step can be undone.
 */
function restoredIn(result: AnyAnswer, models: LaunchPage['models']): readonly string[] {
  const { mode, restored_count, reset_count, restored_models } = result
  if (mode === 'reset_undone') {
    return [i18n.t('models.reset.undone', { models: displayNames(restored_models, models).join(', ') })]
  }
  if (mode === 'restore_undone') return [i18n.t('models.reset.restoreUndone')]
  const counts = { restored: Number(restored_count ?? 0), reset: Number(reset_count ?? 0) }
  // Nothing was restored and nothing reset, so there is nothing to undo either. A missing
  // `reset_count` is not equal to 0 and goes on to the texts below.
  if (mode === 'full_reset_fallback' && reset_count === 0) return [i18n.t('models.reset.nothingChanged')]
  // A mode without its own text counts as a full restore. 'previous_restored_partial' with a
  // `restored_count` of 3 and no `reset_count` gives the partial text with 3 and 0.
  const text = exchangeTexts[textOf(mode)] ?? 'models.reset.restored'
  return [i18n.t(text, counts), i18n.t('models.reset.canBeUndone')]
}

const exchangeTexts: Readonly<Record<string, string | undefined>> = {
  full_reset_fallback: 'models.reset.nothingToRestore',
  previous_restored_partial: 'models.reset.partlyRestored',
}

/** Returns the names that the cards show. The backend sends file names. */
function displayNames(files: unknown, models: LaunchPage['models']): readonly string[] {
  // Anything but an array gives no names. 'mochi_v2' becomes 'Mochi' if an encrypted entry has
  // that file name; a file without such an entry keeps its own name.
  return (Array.isArray(files) ? files.map(textOf) : []).map(file => {
    const entry = models.find(({ name, source_type }) => source_type === 'encrypted' && name === file)
    return entry ? getModelDisplayName(entry, getModelsFeatureFlags()) : file
  })
}

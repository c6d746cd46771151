/*
 * Moves the user from this launcher to V1: download, reset of all models, start, strictly in this
 * order, and a failed step ends the chain with its own message. The reset notes its backup through
 * `v1-return.ts`, so that the changes can be restored from the failure dialog here or after a
 * later start. The steps share one loading overlay, which each of them fills with its own text.
 */
import type { V1SwitchResult } from '../../../bridge/update.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { apiService } from '../../services/api-service.ts'
import { hideLoading, showLoading } from '../../utils/loading-overlay.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { DOKAN_TEXT, type DokanText } from './dokan-texts.ts'
import { modelsFailureLanguage, textInLanguage } from './failure-language.ts'
import { paragraphsOf } from './message-paragraphs.ts'
import { canRestoreAfterV1, noteResetForV1 } from './v1-return.ts'

interface WithFolder {
  readonly vtsPath: string | null
}

/** Resets all models and starts the V1 launcher. This launcher quits if that succeeds. */
export async function switchToV1(
  { vtsPath: folder }: WithFolder,
  isGlobal: boolean,
  text: DokanText = DOKAN_TEXT[modelsFailureLanguage(isGlobal)],
  { skipConfirm = false } = {},
): Promise<void> {
  if (!folder) return showWarning(text.setVts)
  if (!skipConfirm && !(await confirmSwitch(text))) return
  // Download V1 first: without it the models would be reset for nothing
  const fetched = await withDownloadProgress(text, () => apiService.fetchV1Launcher(folder, !isGlobal))
  if (!fetched.success) return showError(fetched.error || text.repairFailed)
  if (!(await resetModels(folder, isGlobal, text))) return
  // From here on the models are already reset, so a failure needs the dialog that can restore
  // them, not just an error message.
  const result = await withDownloadProgress(text, () => apiService.switchToV1Launcher(folder, !isGlobal))
  if (result.success) showSuccess(result.message || text.v1Ready)
  else await offerToRestoreModels(result, text)
}

async function withDownloadProgress(text: DokanText, step: () => Promise<V1SwitchResult>): Promise<V1SwitchResult> {
  showLoading(text.v1Preparing)
  const stepEnd = new AbortController()
  // Shows the message of the event or, if that is empty, the bare number, such as '40%'. The
  // signal ties the subscription to this one step.
  apiService.onV1DownloadProgress(({ message, percent }) => showLoading(message || `${percent}%`), stepEnd.signal)
  const result = await step()
  // Ends the subscription before the overlay is hidden; a late progress event would otherwise show
  // it again.
  stepEnd.abort()
  hideLoading()
  return result
}

async function confirmSwitch(text: DokanText): Promise<boolean> {
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-launchers.svg',
    title: text.v1ConfirmTitle,
    paragraphs: paragraphsOf(text.v1Confirm),
    choices: [
      { answer: false, text: text.later, look: 'btn-ghost' },
      { answer: true, text: text.v1ConfirmAction, look: 'btn-primary' },
    ],
  }))
  // Only the explicit yes counts; a dialog closed without a choice cancels the switch.
  return answer === true
}

/** Resets all models, since V1 and V2 can't show their models at the same time. */
async function resetModels(folder: string, isGlobal: boolean, text: DokanText): Promise<boolean> {
  showLoading(text.v1Resetting)
  // The second argument is false so that the hotkeys are not cleaned, which the user was not asked
  // about here.
  const result = await apiService.resetAll(folder, false)
  // Noted before V1 is started, because this launcher quits when that succeeds. Without a backup
  // path there is nothing to offer later.
  if (result.success && result.recovery_backup) noteResetForV1(result.recovery_backup)
  // The overlay stays up on success, since the next step replaces its text straight away and hides
  // it at the end.
  if (result.success) return true
  hideLoading()
  // Takes the error in the user's language, else the plain message, else nothing, so that
  // 'undefined' is never appended to the text.
  const reason = textInLanguage(result, 'error', modelsFailureLanguage(isGlobal)) || result.message || ''
  showError(text.v1ResetFailed + reason)
  return false
}

/** Tells why the V1 launcher could not be started. Offers to restore the changes to models that the reset has removed. */
async function offerToRestoreModels(result: V1SwitchResult, text: DokanText): Promise<void> {
  const { folderPath, launcherPath, error } = result
  const launcherFolder = launcherPath || folderPath
  // Reads the stored value, so it is also true when an earlier switch left a backup. It controls
  // both the paragraph about the reset and the restore button, which therefore appear together.
  const canRestore = canRestoreAfterV1()
  const answer = await showChoices<'close' | 'folder' | 'restore'>(() => ({
    art: 'spot-launchers.svg',
    title: text.v1ConfirmTitle,
    paragraphs: [
      error || text.repairFailed,
      ...(launcherFolder ? [launcherFolder] : []),
      ...(canRestore ? [text.v1ModelsReset] : []),
    ],
    choices: [
      { answer: 'close', text: text.v1Close, look: 'btn-ghost' },
      ...(folderPath ? [{ answer: 'folder', text: text.v1OpenFolder, look: '' } as const] : []),
      ...(canRestore ? [{ answer: 'restore', text: text.v1RestoreModels, look: 'btn-primary' } as const] : []),
    ],
  }))
  // Opening the folder doesn't settle the matter: the same dialog returns, so that the user can
  // still restore the models.
  if (answer === 'folder') {
    await apiService.openFolder(folderPath ?? '')
    return offerToRestoreModels(result, text)
  }
  // The button press is the consent, so the page asks nothing more. Closing the dialog keeps the
  // stored backup, and the offer comes again after the next start.
  if (answer === 'restore') await pageObjects.modelsPage.restorePreviousModels({ skipConfirmation: true })
}

import { errorText } from '../../../../shared/results.ts'
import type { V1SwitchResult } from '../../../bridge/update.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { apiService } from '../../services/api-service.ts'
import { hideLoading, showLoading } from '../../utils/loading-overlay.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { DOKAN_TEXT, type DokanText } from './dokan-texts.ts'
import { modelsFailureLanguage, textInLanguage } from './failure-language.ts'
import { paragraphsOf } from './message-paragraphs.ts'

/** Whoever asks needs only to know where VTube Studio is. */
interface WithFolder {
  readonly vtsPath: string | null
}

/** Gives the models back and goes on with the launcher of the previous generation. This one ends when it succeeds. */
export async function switchToV1(
  { vtsPath: folder }: WithFolder,
  isGlobal: boolean,
  text: DokanText = DOKAN_TEXT[modelsFailureLanguage(isGlobal)],
  { skipConfirm = false } = {},
): Promise<void> {
  if (!folder) return showWarning(text.setVts)
  if (!skipConfirm && !(await confirmSwitch(text))) return
  if (!(await resetModels(folder, isGlobal, text))) return
  showLoading(text.v1Preparing)
  const stopListening = launcher.onV1DownloadProgress(({ message, percent }) => showLoading(message || `${percent}%`))
  try {
    const result = await launcher.switchToV1Launcher(folder, !isGlobal)
    hideLoading()
    await report(result, text)
  } catch (error) {
    hideLoading()
    showError(errorText(error) || text.repairFailed)
  } finally {
    stopListening()
  }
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
  return answer === true
}

/** The two launchers cannot show their models at the same time. */
async function resetModels(folder: string, isGlobal: boolean, text: DokanText): Promise<boolean> {
  showLoading(text.v1Resetting)
  const result = await apiService.resetAll(folder, false)
  if (result.success) return true
  hideLoading()
  const reason = textInLanguage(result, 'error', modelsFailureLanguage(isGlobal)) || result.message
  showError(text.v1ResetFailed + reason)
  return false
}

async function report(result: V1SwitchResult, text: DokanText): Promise<void> {
  const { folderPath, launcherPath, error } = result
  if (result.success) return showSuccess(result.message || text.v1Ready)
  if (!folderPath) return showError(error || text.repairFailed)
  const opensFolder = await showChoices<boolean>(() => ({
    art: 'spot-launchers.svg',
    title: text.v1ConfirmTitle,
    paragraphs: [error || text.repairFailed, launcherPath || folderPath],
    choices: [
      { answer: false, text: text.v1Close, look: 'btn-ghost' },
      { answer: true, text: text.v1OpenFolder, look: 'btn-primary' },
    ],
  }))
  if (opensFolder) await launcher.openFolder(folderPath)
}

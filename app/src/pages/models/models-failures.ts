import { textOf } from '../../../../shared/records.ts'
import type { BackendResult } from '../../../bridge/models.ts'
import { showMessageBox } from '../../components/message-box.ts'
import { i18n } from '../../services/i18n.ts'
import type { LaunchPage } from './launch-page.ts'
import { modelsResultReason, modelsSuggestion } from './result-reason.ts'

/** Explains why the virtual drive is not there and what helps. */
export async function modelsShowVfsFailureDialog(
  _page: LaunchPage,
  result: BackendResult,
  _isGlobal: boolean,
): Promise<void> {
  const installer = textOf(result.dokan_setup)
  const paragraphs = [
    i18n.t('launch.driveFailed'),
    modelsResultReason(result),
    modelsSuggestion(result),
    installer && i18n.t('launch.installDriver', { installer }),
    i18n.t('launch.thenLaunchAgain'),
  ]
  await showMessageBox({ text: paragraphs.filter(Boolean).join('\n\n') })
}

export const modelsFailures = { modelsShowVfsFailureDialog }
Object.assign(globalThis, { modelsFailures })

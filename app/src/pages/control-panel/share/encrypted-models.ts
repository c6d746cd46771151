import { errorText } from '../../../../../shared/results.ts'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { askBeforeRestart } from '../live/ask-before-restart.ts'
import { withoutOverlay } from './busy-overlay.ts'

/**
 * Starts the encrypted models of a bundle, if there are any. VTube Studio sees them only on the virtual drive, and
 * finds new ones only when it starts.
 */
export async function maybeLaunchImportedEncryptedModels(
  { imported, skipped }: Pick<ImportedBundle, 'imported' | 'skipped'>,
  notice: string,
): Promise<void> {
  const folder = configService.getVtsPath()
  const isEncrypted = (asset: ImportedBundle['imported'][number]) => asset.installedAsEncryptedModel
  if (!folder || ![...imported, ...skipped].some(isEncrypted)) return
  if (imported.some(isEncrypted) && !(await withoutOverlay(() => askBeforeRestart('newModels')))) return
  showSuccess(notice)
  try {
    const answer = await new VtsStart(folder).launchAllModels()
    if (!answer.success && !answer.cancelled) showWarning(reasonOf(answer) || i18n.t('cp.share.launchFailed'))
  } catch (error) {
    showWarning(errorText(error))
  }
}

import { errorText } from '../../../../../shared/results.ts'
import type { ImportedShare } from '../../../../bridge/control-panel.ts'
import { configService } from '../../../services/config-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'

/** VTube Studio sees encrypted models only once they are on the virtual drive. Does nothing for a bundle without any. */
export async function maybeLaunchImportedEncryptedModels(
  { imported, skipped }: Pick<ImportedShare, 'imported' | 'skipped'>,
  notice: string,
): Promise<void> {
  const folder = configService.getVtsPath()
  if (!folder || ![...imported, ...skipped].some(asset => asset.installedAsEncryptedModel)) return
  showSuccess(notice)
  try {
    const answer = await new VtsStart(folder).launchAllModels()
    if (!answer.success && !answer.cancelled) showWarning(reasonOf(answer) || '启动失败')
  } catch (error) {
    showWarning(errorText(error))
  }
}

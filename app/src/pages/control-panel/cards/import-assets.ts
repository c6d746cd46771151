import type { AssetImport } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'

/** Lets the user choose files for VTube Studio, reads them anew with `refresh`, and tells what came in. */
export async function importAssets(
  domain: AssetImport['domain'],
  title: string,
  refresh: () => Promise<unknown>,
): Promise<void> {
  const answer = await apiService.cpImportAssets({ domain, title })
  if (answer.cancelled) return
  const { importedCount = 0, failedCount = 0, failed = [] } = answer
  if (!answer.success && !answer.partialSuccess) return showWarning(reasonOf(answer) || i18n.t('cp.importFailed'))
  await refresh()
  if (importedCount > 0) showSuccess(i18n.t('cp.importSuccess', { count: importedCount }))
  if (failedCount > 0) {
    const reason = reasonOf(failed[0] ?? {}) || i18n.t('cp.importFailed')
    showWarning(`${i18n.t('cp.importPartial', { count: importedCount })}: ${reason}`)
  }
}

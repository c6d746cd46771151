import type { ImportOutcome } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { CPTabBase } from '../tab-base.ts'

/**
 * Lets the user choose files for VTube Studio, reads them anew with `refresh`, and tells what came in. A share package goes
 * the way of the tab's "Import". Gives the number of new assets.
 */
export async function importAssets(
  tab: CPTabBase,
  domain: 'models' | 'items' | 'backgrounds',
  title: string,
  refresh: () => Promise<unknown>,
): Promise<number> {
  const answer = await apiService.cpImportAssets({ domain, title })
  if (answer.cancelled) return 0
  const { importedCount = 0, failed = [] } = answer
  const sharePackage = failed.find(isSharePackage)
  const failure = failed.find(outcome => !isSharePackage(outcome))
  if (answer.success || answer.partialSuccess) {
    await refresh()
    if (importedCount > 0) showSuccess(i18n.t('cp.importSuccess', { count: importedCount }))
    if (failure) showWarning(`${i18n.t('cp.importPartial', { count: importedCount })}: ${reason(failure)}`)
  } else if (failure || !sharePackage) {
    showWarning(reason(failure ?? answer))
  }
  if (sharePackage) {
    await tab.importTabShare(domain, { ...tab._shareOptions(), bundlePath: sharePackage.source_path })
  }
  return importedCount
}

function isSharePackage(outcome: ImportOutcome): boolean {
  return !outcome.success && outcome.code === 'SHARE_PACKAGE'
}

function reason(failure: object): string {
  return reasonOf(failure) || i18n.t('cp.importFailed')
}

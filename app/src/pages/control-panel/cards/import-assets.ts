import type { ImportOutcome } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { CPTabBase } from '../tab-base.ts'

/**
 * Asks the user for files, imports them into VTube Studio, reloads the tab's list with `refresh`, and shows the result.
 * Bundles are imported as by the tab's "Import". Returns the number of new assets.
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
  const bundle = failed.find(isBundle)
  const failure = failed.find(outcome => !isBundle(outcome))
  if (answer.success || answer.partialSuccess) {
    await refresh()
    if (importedCount > 0) showSuccess(i18n.t('cp.importSuccess', { count: importedCount }))
    if (failure) showWarning(`${i18n.t('cp.importPartial', { count: importedCount })}: ${reason(failure)}`)
  } else if (failure || !bundle) {
    showWarning(reason(failure ?? answer))
  }
  if (bundle) {
    await tab.importTabShare(domain, { ...tab._shareOptions(), bundlePath: bundle.source_path })
  }
  return importedCount
}

function isBundle(outcome: ImportOutcome): boolean {
  return !outcome.success && outcome.code === 'SHARE_PACKAGE'
}

function reason(failure: object): string {
  return reasonOf(failure) || i18n.t('cp.importFailed')
}

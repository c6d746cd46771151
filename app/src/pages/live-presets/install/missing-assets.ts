import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'

/** The preset goes on without what has not come. Takes one answer for each. */
export function tellOfMissingAssets(failures: readonly object[]): void {
  if (failures.length === 0) return
  const reason = failures.map(reasonOf).find(Boolean) ?? ''
  showWarning(i18n.t('livePresets.assetsMissing', { count: failures.length, reason }))
}

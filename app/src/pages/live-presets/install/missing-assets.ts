import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'

/**
 * Warns about assets that were not installed. The preset still plays without them. `failures` has one answer for each
 * asset.
 */
export function warnAboutMissingAssets(failures: readonly object[]): void {
  if (failures.length === 0) return
  const reason = failures.map(reasonOf).find(Boolean) ?? ''
  showWarning(i18n.t('livePresets.assetsMissing', { count: failures.length, reason }))
}

import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import type { RemoteSync } from './remote-sync.ts'

/** Downloads the package of a damaged preset again. Warns if it is no longer published. */
export async function repairPreset(
  { sync }: { readonly sync: RemoteSync },
  { packageId, title }: LivePresetSummary,
): Promise<void> {
  const result = await sync.downloadAgain(packageId)
  const isOffered = !result.success || result.downloadedCount + result.failedCount > 0
  if (!isOffered) showWarning(i18n.t('livePresets.notOffered', { title }))
}

/*
 * Downloads a damaged preset's package again and warns if nothing came of it.
 */
import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import type { RemoteSync } from './remote-sync.ts'

/** What the card of a damaged preset offers. */
export async function fetchAgain(
  { sync }: { readonly sync: RemoteSync },
  { packageId, title }: LivePresetSummary,
): Promise<void> {
  const result = await sync.downloadAgain(packageId)
  // A failed call skips this warning; only success with 0 downloaded and 0 failed files shows it.
  const isOffered = !result.success || result.downloadedCount + result.failedCount > 0
  if (!isOffered) showWarning(i18n.t('livePresets.notOffered', { title }))
}

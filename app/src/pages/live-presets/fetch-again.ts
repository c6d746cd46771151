import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import type { RemoteSync } from './remote-sync.ts'

/** What the card of a damaged preset offers. A second click waits for the first. */
export function fetchAgain({ sync }: { readonly sync: RemoteSync }, preset: LivePresetSummary): Promise<void> {
  return running.run(async () => {
    const result = await sync.downloadAgain(preset.packageId)
    const isOffered = !result.success || result.downloadedCount + result.failedCount > 0
    if (!isOffered) showWarning(i18n.t('livePresets.notOffered', { title: preset.title }))
  })
}
const running = new SingleFlight<void>()

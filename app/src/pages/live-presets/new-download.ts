/*
 * Asks the user, downloads the preset's package again and then looks in the catalogue whether the
 * missing files have come. This relies on the catalogue having read the presets anew by the time
 * `downloadAgain` resolves.
 */
import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { confirmStoreChange } from './confirm-store-change.ts'
import { dependenciesOf, payloadFileOf } from './dependencies.ts'
import type { AssetFailure } from './install/install-records.ts'
import type { PresetCatalog } from './preset-catalog.ts'
import type { RemoteSync } from './remote-sync.ts'
import { livePresetRuntimeKey } from './show/preset-key.ts'

/** Offers to download a package again if it lacks files that the preset can't do without. */
export async function offerNewDownload(
  preset: LivePresetSummary,
  missing: readonly AssetFailure[],
  { catalogue, sync }: { readonly catalogue: PresetCatalog; readonly sync: RemoteSync },
): Promise<void> {
  const named = { title: preset.title, files: missing.map(({ missingFile }) => missingFile).join(', ') }
  if (!(await confirmStoreChange(i18n.t('livePresets.downloadAgain', named), { art: 'spot-parcel.svg' }))) return
  const result = await sync.downloadAgain(preset.packageId)
  if (!result.success || result.failedCount > 0) return
  const received = catalogue.livePresets.find(
    candidate => livePresetRuntimeKey(candidate) === livePresetRuntimeKey(preset),
  )
  // If the preset is no longer listed, nothing counts as packed, and the warning below appears.
  const packed = received ? dependenciesOf(received).filter(dependency => payloadFileOf(dependency) !== '') : []
  // Compares asset ids, not file names: for a missing `cup`, an entry `cup` with any payload file
  // is enough.
  const isWhole = missing.every(({ assetId }) => packed.some(({ listed }) => listed.assetId === assetId))
  if (!isWhole) showWarning(i18n.t('livePresets.packageIncomplete', named))
}

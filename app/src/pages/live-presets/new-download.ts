import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import type { PresetCatalogue } from './catalogue.ts'
import { dependenciesOf, payloadFileOf } from './dependencies.ts'
import type { AssetFailure } from './install/install-records.ts'
import type { RemoteSync } from './remote-sync.ts'
import { livePresetRuntimeKey } from './show/preset-key.ts'
import { agreesAboutStore } from './store-question.ts'

/** The package lacks files without which its preset cannot be shown. Only a new copy of it can help. */
export async function offerNewDownload(
  preset: LivePresetSummary,
  lacks: readonly AssetFailure[],
  { catalogue, sync }: { readonly catalogue: PresetCatalogue; readonly sync: RemoteSync },
): Promise<void> {
  const named = { title: preset.title, files: lacks.map(({ missingFile }) => missingFile).join(', ') }
  if (!(await agreesAboutStore(i18n.t('livePresets.downloadAgain', named), { art: 'spot-parcel.svg' }))) return
  const result = await sync.downloadAgain(preset.packageId)
  if (!result.success || result.failedCount > 0) return
  const received = catalogue.livePresets.find(
    candidate => livePresetRuntimeKey(candidate) === livePresetRuntimeKey(preset),
  )
  const packed = received ? dependenciesOf(received).filter(dependency => payloadFileOf(dependency) !== '') : []
  const isWhole = lacks.every(({ assetId }) => packed.some(({ listed }) => listed.assetId === assetId))
  if (!isWhole) showWarning(i18n.t('livePresets.packageIncomplete', named))
}

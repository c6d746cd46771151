import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { firstOf } from '../control-panel/share/outcome.ts'
import { livePresetRuntimeKey } from './show/preset-key.ts'

/** A new version of a package has brought less than the last one, or the whole package was taken back. */
export function tellOfGonePresets(before: readonly LivePresetSummary[], now: readonly LivePresetSummary[]): void {
  const keys = new Set(now.map(livePresetRuntimeKey))
  // A package that could not be read any more stood there as one preset
  const gone = before.filter(preset => !preset.isDamaged && !keys.has(livePresetRuntimeKey(preset)))
  const names = firstOf(gone.map(({ title, livePresetId }) => title || livePresetId))
  if (gone.length > 0) showWarning(i18n.t('livePresets.gone', { names }))
}

import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { shortNameList } from '../control-panel/share/outcome.ts'
import { livePresetRuntimeKey } from './show/preset-key.ts'

/**
 * Warns about presets that are gone because a new version of their package lacks them, or because the package was
 * withdrawn.
 */
export function warnAboutRemovedPresets(before: readonly LivePresetSummary[], now: readonly LivePresetSummary[]): void {
  const keys = new Set(now.map(livePresetRuntimeKey))
  const isUnread = ({ isDamaged, isHeld }: LivePresetSummary) => isDamaged || isHeld === true
  const unread = new Set(now.filter(isUnread).map(({ packageId }) => packageId))
  // A package that is held or damaged may list only one preset, so its others are not gone
  const removed = before.filter(
    preset => !(isUnread(preset) || unread.has(preset.packageId) || keys.has(livePresetRuntimeKey(preset))),
  )
  const names = shortNameList(removed.map(({ title, livePresetId }) => title || livePresetId))
  if (removed.length > 0) showWarning(i18n.t('livePresets.gone', { names }))
}

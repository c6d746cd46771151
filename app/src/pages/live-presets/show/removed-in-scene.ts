import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { stage } from '../../../stage/stage.ts'
import { livePresetRuntimeKey } from './preset-key.ts'

/** Presets that were started, by key, as the list showed them at their start. */
const startedPresets = new Map<string, LivePresetSummary>()

export function recordStart(preset: LivePresetSummary): void {
  startedPresets.set(livePresetRuntimeKey(preset), preset)
}

/**
 * Returns presets that are no longer installed but still playing or in VTube Studio's scene, so that the user can end
 * them.
 */
export function removedPresetsInScene(listed: readonly LivePresetSummary[]): readonly LivePresetSummary[] {
  const keys = new Set(listed.map(livePresetRuntimeKey))
  const isRemovedInScene = (key: string) => !keys.has(key) && (stage.isPlaying(key) || stage.hasScene(key))
  return [...startedPresets].flatMap(([key, preset]) => (isRemovedInScene(key) ? [preset] : []))
}

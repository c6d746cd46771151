import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'

export type PresetId = Pick<LivePresetSummary, 'packageId' | 'livePresetId'>

/** Returns a key that is unique among the presets of all packages. */
export function livePresetRuntimeKey({ packageId, livePresetId }: PresetId): string {
  return `${packageId}:${livePresetId}`
}

import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'

export type PresetName = Pick<LivePresetSummary, 'packageId' | 'livePresetId'>

/** Names a preset among those of all packages. */
export function livePresetRuntimeKey({ packageId, livePresetId }: PresetName): string {
  return `${packageId}:${livePresetId}`
}

import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { stage } from '../../../stage/stage.ts'
import { livePresetRuntimeKey } from './preset-key.ts'

/** By their keys, as they were when they were last used. */
const used = new Map<string, LivePresetSummary>()

export function noteUse(preset: LivePresetSummary): void {
  used.set(livePresetRuntimeKey(preset), preset)
}

/** Those that viewers see although they are gone from the list: their user must be able to end them. */
export function leftOnStage(listed: readonly LivePresetSummary[]): readonly LivePresetSummary[] {
  const keys = new Set(listed.map(livePresetRuntimeKey))
  const isLeft = (key: string) => !keys.has(key) && (stage.isPlaying(key) || stage.hasScene(key))
  return [...used].flatMap(([key, preset]) => (isLeft(key) ? [preset] : []))
}

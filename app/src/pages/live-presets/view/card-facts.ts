import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { livePresetNeedsItemCalibration } from '../calibration/item-scene-targets.ts'
import { livePresetHasModelEffectsFor, livePresetModelEffectsEnabled } from '../calibration/model-effects.ts'
import { cameraDependencies } from '../cameras/camera-dependencies.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { shortcutLabel } from '../shortcuts/preset-shortcuts.ts'
import type { CardFacts } from './preset-card.ts'
import { presetStateOf } from './preset-state.ts'

export function cardFacts(page: LivePresetsPage, preset: LivePresetSummary): CardFacts {
  const hasModelEffects = livePresetHasModelEffectsFor(preset, page.modelOnStage)
  return {
    ...presetStateOf(page, preset),
    hasCameras: cameraDependencies(preset).length > 0,
    hasItemScenes: livePresetNeedsItemCalibration(preset),
    modelEffects: hasModelEffects ? (livePresetModelEffectsEnabled(preset) ? 'on' : 'off') : null,
    shortcut: shortcutLabel(preset),
  }
}

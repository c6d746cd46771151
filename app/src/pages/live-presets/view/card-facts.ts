/*
 * Derives what a preset's card shows from the preset and the state of its page. cardFacts joins
 * the results of the calibration, camera and shortcut helpers, and problemOf picks a single
 * problem.
 */
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { uncalibratedCameras } from '../calibration/camera-binding.ts'
import { livePresetNeedsItemCalibration } from '../calibration/item-scene-targets.ts'
import { livePresetHasModelEffectsFor, livePresetModelEffectsEnabled } from '../calibration/model-effects.ts'
import { cameraDependencies } from '../cameras/camera-dependencies.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { shortcutLabel } from '../shortcuts/preset-bindings.ts'
import type { CardFacts } from './preset-card.ts'
import { presetStateOf } from './preset-state.ts'

export function cardFacts(page: LivePresetsPage, preset: LivePresetSummary): CardFacts {
  const hasCameras = cameraDependencies(preset).length > 0
  const hasModelEffects = livePresetHasModelEffectsFor(preset, page.modelOnStage)
  // modelEffects is null if the preset has no effects for the model on stage, which differs from
  // effects that are switched 'off'.
  return {
    ...presetStateOf(page, preset),
    hasCameras,
    mustSaveCameras: uncalibratedCameras(preset).length > 0,
    hasItemScenes: livePresetNeedsItemCalibration(preset),
    modelEffects: hasModelEffects ? (livePresetModelEffectsEnabled(preset) ? 'on' : 'off') : null,
    shortcut: shortcutLabel(preset),
    problem: problemOf(page, preset),
  }
}

/**
 * Returns a text key, or '' without a problem. The first match wins, so a held package that is
 * also damaged counts as held.
 */
function problemOf({ livePresets }: LivePresetsPage, preset: LivePresetSummary): string {
  // Compares object identity, so a copy of a listed preset counts as gone.
  if (!livePresets.includes(preset)) return 'livePresets.goneOnStage'
  if (preset.isHeld) return 'livePresets.packageHeld'
  return preset.isDamaged ? 'livePresets.packageDamaged' : ''
}

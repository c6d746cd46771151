import { isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import type { WorkflowScript, WorkflowStep } from '../../control-panel/workflow/workflow-records.ts'
import { livePresetRuntimeKey } from '../show/preset-key.ts'
import { livePresetModelEffectIdentity } from './model-effect-identity.ts'
import type { ModelIdentity } from './model-on-stage.ts'

const storageKey = 'live_preset_model_effect_preferences_v1'

/** Returns true if the preset has special effects for the current model. */
export function livePresetHasModelEffectsFor(
  preset: LivePresetSummary,
  { modelID, modelName }: ModelIdentity,
): boolean {
  if (!modelID && !modelName) return false
  const { hasModelSpecificEffects, targetModelIDs, targetModelNames } = livePresetModelEffectIdentity(preset)
  const name = normalizeVtsModelName(modelName)
  const isNamed = name !== '' && targetModelNames.some(target => normalizeVtsModelName(target) === name)
  return hasModelSpecificEffects && (targetModelIDs.includes(modelID) || isNamed)
}

/** Normalizes a model name for comparison: ignores case and full-width letters. */
export function normalizeVtsModelName(name: string): string {
  return name.trim().normalize('NFKC').toLocaleLowerCase('en-US')
}

/** Returns true unless the user has turned off the preset's special effects for models. */
export function livePresetModelEffectsEnabled(preset: LivePresetSummary): boolean {
  const { livePresetId } = preset
  const stored = preferences()
  return livePresetId === '' || (stored[livePresetRuntimeKey(preset)] ?? stored[livePresetId]) !== false
}

/**
 * Turns the preset's special effects for models on or off. Returns false if the choice can't be stored. It is stored
 * under the preset's id, without the package, as earlier versions do. `all` are the presets on this computer: others
 * with the same id first get entries of their own, so that their choice stays.
 */
export function switchModelEffects(preset: LivePresetSummary, all: readonly LivePresetSummary[]): boolean {
  const { livePresetId, packageId } = preset
  const namesakes = all.filter(other => other.livePresetId === livePresetId && other.packageId !== packageId)
  const theirs = namesakes.map(other => [livePresetRuntimeKey(other), livePresetModelEffectsEnabled(other)])
  const { [livePresetRuntimeKey(preset)]: _, ...stored } = preferences()
  const own = { [livePresetId]: !livePresetModelEffectsEnabled(preset) }
  return livePresetId !== '' && writeStored(storageKey, { ...stored, ...Object.fromEntries(theirs), ...own })
}

function preferences(): UnknownRecord {
  return recordOf(readStored(storageKey))
}

/** Removes the effects for one model from a workflow if the user has turned them off for this preset. */
export function applyLivePresetModelEffectPreference(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
): WorkflowScript {
  if (livePresetModelEffectsEnabled(preset)) return workflow
  const meta = { ...workflow.meta, modelSpecificEffectsDisabledByUser: true }
  return { ...workflow, meta, steps: workflow.steps.map(withoutModelEffects) }
}

function withoutModelEffects(step: WorkflowStep): WorkflowStep {
  const { moduleId, params } = step
  const type = step.type.toLowerCase()
  if (moduleId.toLowerCase() === 'modelstyles' || type === 'modelstyle') {
    return { ...step, enabled: false, meta: { ...step.meta, skippedByUserModelEffectPreference: true } }
  }
  if (type !== 'itemscene') return step
  const { itemSceneConfig } = params
  const config = isRecord(itemSceneConfig) && { itemSceneConfig: { ...itemSceneConfig, includeModelSpecific: false } }
  return { ...step, params: { ...params, includeModelSpecific: false, ...config } }
}

import { isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import type { WorkflowScript, WorkflowStep } from '../../control-panel/workflow/workflow-records.ts'
import { livePresetRuntimeKey } from '../show/preset-key.ts'
import { livePresetModelEffectIdentity } from './model-effect-identity.ts'
import type { ModelIdentity } from './model-on-stage.ts'

const storageKey = 'live_preset_model_effect_preferences_v1'

/** Whether a preset does something special for the model on stage. */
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

/** Full-width letters and capitals make no difference. */
export function normalizeVtsModelName(name: string): string {
  return name.trim().normalize('NFKC').toLocaleLowerCase('en-US')
}

/** They are, unless the user has switched them off. */
export function livePresetModelEffectsEnabled(preset: LivePresetSummary): boolean {
  const { livePresetId } = preset
  const stored = preferences()
  return livePresetId === '' || (stored[livePresetRuntimeKey(preset)] ?? stored[livePresetId]) !== false
}

/**
 * True when the choice is stored: under the preset's id, as ever. `all` are the presets of this computer: where one from
 * another package has the same id, its own choice is written down beside it and stays as it was.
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

/** Takes what is made for one model out of the copy that is about to play, where the user does not want it. */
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

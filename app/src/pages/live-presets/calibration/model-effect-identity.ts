/*
 * Works out whether a preset has effects meant for certain models, and for which ones. Targets
 * come from three summaries, from the enabled steps of every workflow the preset holds, and from
 * the item scenes it depends on. All of them are brought into one form, pairs of a raw id and
 * name, and are turned into distinct texts only at the end. Steps and scenes that suit every model
 * yield an empty list, which is why the number of collected effects can decide the flag.
 */
import {
  comparable,
  firstFilledText,
  isRecord,
  recordOf,
  type UnknownRecord,
  valuesIn,
} from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import { dependenciesOf } from '../dependencies.ts'

/** Models for which a preset has special effects, such as hair colours or items in a hand. */
export interface ModelEffectIdentity {
  /**
   * Can be true while both lists are empty, if the effects don't say whose they are.
   */
  readonly hasModelSpecificEffects: boolean
  readonly targetModelIDs: readonly string[]
  readonly targetModelNames: readonly string[]
}

/** Collects the target models from the package's summary, and from the workflow and the item scenes themselves. */
export function livePresetModelEffectIdentity(preset: LivePresetSummary): ModelEffectIdentity {
  const { compatibility, modelSpecificEffects, workflow, workflowData, script, raw } = preset
  const summaries = [preset, recordOf(compatibility), recordOf(modelSpecificEffects)]
  // A preset can hold its workflow under any of these members. All are read, and targets found
  // twice are merged later.
  const workflows = [workflow, workflowData, script, recordOf(raw).workflow]
  const steps = workflows.flatMap(candidate => listIn(recordOf(candidate), 'steps')).filter(isEnabled)
  const scenes = dependenciesOf(preset).filter(({ asset }) => comparable(asset.domain) === 'itemscenes')
  const effects = [
    ...steps.flatMap(effectsOfStep),
    ...scenes.flatMap(({ asset }) => effectsOfScene(recordOf(asset.configData), recordOf(asset.meta))),
  ]
  const targets = [...summaries.flatMap(targetsInSummary), ...effects]
  // Models named in a summary don't set the flag. It takes an effect found in a step or scene, or
  // an explicit true in the preset or its compatibility record.
  return {
    hasModelSpecificEffects:
      effects.length > 0 ||
      summaries.slice(0, 2).some(({ hasModelSpecificEffects }) => hasModelSpecificEffects === true),
    targetModelIDs: distinct(targets.map(({ id }) => id)),
    targetModelNames: distinct(targets.map(({ name }) => name)),
  }
}

interface ModelTarget {
  readonly id: unknown
  readonly name: unknown
}

function targetsInSummary(summary: UnknownRecord): readonly ModelTarget[] {
  const ids = [...listIn(summary, 'targetModelIDs'), summary.targetModelID]
  const names = [...listIn(summary, 'targetModelNames'), summary.targetModelName]
  // Ids and names come from separate lists that need not match in order or length, so they are not
  // paired. The empty halves are dropped in the end.
  return [...ids.map(id => ({ id, name: '' })), ...names.map(name => ({ id: '', name }))]
}

/** Returns no models for a step that works the same for every model. */
function effectsOfStep(step: UnknownRecord): readonly ModelTarget[] {
  const [module, type] = [comparable(step.moduleId), comparable(firstFilledText(step.type, step.targetType))]
  const [params, meta] = [recordOf(step.params), recordOf(step.meta)]
  if (module === 'modelstyles' || type === 'modelstyle') {
    const snapshot = recordOf(params.modelStyleSnapshot ?? recordOf(step.raw).modelStyleSnapshot)
    const selectors = listIn(snapshot, 'groups').map(group => recordOf(recordOf(group).selector))
    const own = { id: snapshot.modelID || meta.targetModelID, name: snapshot.modelName || meta.targetModelName }
    // The first entry is returned even if its id and name are missing, so a model style always
    // counts as an effect for certain models.
    return [own, ...selectors.map(({ modelID: id, modelName: name }) => ({ id, name }))]
  }
  if (type !== 'itemscene' && module !== 'itemscenes') return []
  const { itemSceneConfig, itemSceneTemplate, includeModelSpecific } = params
  // Without a config, the template and the switch are taken from the params themselves.
  const older = { template: itemSceneTemplate, includeModelSpecific }
  return effectsOfScene(recordOf(ItemSceneConfigProtocol.fromStep(step) ?? itemSceneConfig ?? older), meta)
}

/** Returns no models for a scene that leaves out its pinned items, since it works the same for every model. */
function effectsOfScene(config: UnknownRecord, meta: UnknownRecord): readonly ModelTarget[] {
  const template = recordOf(config.template ?? config.itemSceneTemplate)
  const bindings = listIn(template, 'bindings').filter(isRecord)
  const pinned = bindings.filter(({ isPinned }) => isPinned === true).map(targetIn)
  const own = { id: config.targetModelID || meta.targetModelID, name: config.targetModelName || meta.targetModelName }
  const targets = [own, ...pinned]
  // The template's flag is enough on its own. Without it, at least one target has to have an id or
  // a name.
  const isSpecific =
    template.hasModelSpecificItems === true || targets.some(({ id, name }) => firstFilledText(id, name))
  // A missing includeModelSpecific counts as included. Only an explicit false leaves the items
  // out.
  return config.includeModelSpecific !== false && isSpecific ? targets : []
}

function targetIn({ targetModelID: id, targetModelName: name }: UnknownRecord): ModelTarget {
  return { id, name }
}

function isEnabled(step: unknown): step is UnknownRecord {
  // A step without the member counts as enabled.
  return isRecord(step) && step.enabled !== false
}

function listIn(record: UnknownRecord, member: string): readonly unknown[] {
  const list = record[member]
  return valuesIn(list)
}

function distinct(values: readonly unknown[]): readonly string[] {
  // Turns the raw values into texts, so that k1, an empty text and k1 again become a single k1.
  return [...new Set(values.map(value => firstFilledText(value)).filter(Boolean))]
}

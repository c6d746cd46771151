import { recordOf, textOf, valuesIn } from '../../../../../../shared/records.ts'
import { configService } from '../../../../services/config-service.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'

/** Facts about a workflow that are needed to publish it. */

const importMarks = [/\s*[（(](导入|インポート)(\s*\d+)?[）)]\s*$/, /\s*\(Imported(\s+\d+)?\)\s*$/i]
const suffixes = [/\s*[（(]直播预设[）)]\s*$/, ...importMarks]

/** Removes the suffixes that imports and copies have added to a workflow's name. */
export function cleanLivePresetWorkflowName(name: string): string {
  return withoutSuffixes(name, suffixes)
}

/** Removes what earlier imports have added to a workflow's name. */
export function withoutImportMarks(name: string): string {
  return withoutSuffixes(name, importMarks)
}

function withoutSuffixes(name: string, suffixes: readonly RegExp[]): string {
  const trimmed = name.trim()
  let cleaned = trimmed
  for (let pass = 0; pass < 4; pass += 1) {
    cleaned = suffixes.reduce((text, suffix) => text.replace(suffix, ''), cleaned).trim()
  }
  return cleaned || trimmed
}

export interface ModelSpecificSummary {
  readonly hasModelSpecificEffects: boolean
  readonly targetModelIDs: readonly string[]
  readonly targetModelNames: readonly string[]
}

/** Returns the models for which some of the steps are made. */
export function livePresetModelSpecificSummary({ steps }: Pick<WorkflowScript, 'steps'>): ModelSpecificSummary {
  const targets = steps.filter(({ enabled }) => enabled !== false).flatMap(step => targetsOf(step) ?? [])
  const distinct = (texts: readonly unknown[]) => [...new Set(texts.map(textOf).filter(Boolean))].sort()
  return {
    hasModelSpecificEffects: targets.length > 0,
    targetModelIDs: distinct(targets.map(({ id }) => id)),
    targetModelNames: distinct(targets.map(({ name }) => name)),
  }
}

interface TargetModel {
  readonly id?: unknown
  readonly name?: unknown
}

/** Returns null for a step that works with any model. */
function targetsOf(step: WorkflowStep): readonly TargetModel[] | null {
  const type = step.type.toLowerCase()
  if (step.moduleId === 'modelStyles' || type === 'modelstyle') return styleTargets(step)
  return type === 'itemscene' ? sceneTargets(step) : null
}

function styleTargets({ params }: WorkflowStep): readonly TargetModel[] {
  const snapshot = recordOf(params.modelStyleSnapshot)
  const groups = valuesIn(snapshot.groups)
  const selectors = groups.map(group => recordOf(recordOf(group).selector))
  return [snapshot, ...selectors].map(({ modelID, modelName }) => ({ id: modelID, name: modelName }))
}

function sceneTargets(step: WorkflowStep): readonly TargetModel[] | null {
  const scene = ItemSceneConfigProtocol.fromStep(step)
  if (!scene?.includeModelSpecific || !scene.template.hasModelSpecificItems) return null
  const bindings = Array.isArray(scene.template.bindings) ? scene.template.bindings.map(recordOf) : []
  const own = {
    targetModelID: scene.targetModelID || step.meta.targetModelID,
    targetModelName: scene.targetModelName || step.meta.targetModelName,
  }
  return [own, ...bindings.filter(({ isPinned }) => isPinned)].map(target => ({
    id: target.targetModelID,
    name: target.targetModelName,
  }))
}

/**
 * Returns the virtual drive's root in lower case, for comparison with paths. Files on this drive are encrypted assets.
 */
export function configuredVirtualDriveRoot(): string {
  const letter = /^([A-Z]):?$/.exec(configService.getVirtualDrive().trim().toUpperCase())?.[1] ?? 'X'
  return `${letter.toLowerCase()}:\\`
}

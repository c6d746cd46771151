import { recordOf, textOf } from '../../../../../../shared/records.ts'
import { configService } from '../../../../services/config-service.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'

/** What the publisher of live presets asks of a workflow. */

const marks = [
  /\s*[（(]直播预设[）)]\s*$/,
  /\s*[（(](导入|インポート)(\s*\d+)?[）)]\s*$/,
  /\s*\(Imported(\s+\d+)?\)\s*$/i,
]

/** The name without the marks that imports and copies have put behind it. */
export function cleanLivePresetWorkflowName(name: string): string {
  const trimmed = name.trim()
  let cleaned = trimmed
  for (let pass = 0; pass < 4; pass += 1) {
    cleaned = marks.reduce((text, mark) => text.replace(mark, ''), cleaned).trim()
  }
  return cleaned || trimmed
}

export interface ModelSpecificSummary {
  readonly hasModelSpecificEffects: boolean
  readonly targetModelIDs: readonly string[]
  readonly targetModelNames: readonly string[]
}

/** Whether some steps only fit certain models, and which these are. */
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

/** Null for a step that fits every model. */
function targetsOf(step: WorkflowStep): readonly TargetModel[] | null {
  const type = step.type.toLowerCase()
  if (step.moduleId === 'modelStyles' || type === 'modelstyle') return styleTargets(step)
  return type === 'itemscene' ? sceneTargets(step) : null
}

function styleTargets({ params }: WorkflowStep): readonly TargetModel[] {
  const snapshot = recordOf(params.modelStyleSnapshot)
  const groups = Array.isArray(snapshot.groups) ? snapshot.groups : []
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

/** In lower case, for comparison with paths: what lies below it is protected. */
export function configuredVirtualDriveRoot(): string {
  const letter = /^([A-Z]):?$/.exec(configService.getVirtualDrive().trim().toUpperCase())?.[1] ?? 'X'
  return `${letter.toLowerCase()}:\\`
}

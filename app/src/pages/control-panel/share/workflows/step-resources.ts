import { filledText, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { CPResource, TabResource } from '../../resource.ts'
import { containsTarget } from '../../workflow/run/item-scene-steps.ts'
import { isSortingFolder } from '../../workflow/step-types.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { withFolderMembers } from '../folder-members.ts'
import type { ShareHost } from './share-host.ts'

/** A resource that a workflow's step uses, with the ids of the workflow and the step. */
export type StepResource = TabResource & {
  readonly moduleId: string
  readonly stepId: string
  readonly scriptId: string
  readonly stepName: string
  readonly meta: UnknownRecord
  /**
   * True if the control panel doesn't have the resource. The other members are then copied from the step, which can
   * come from a stranger.
   */
  readonly isGone?: true
}

type Targets = Pick<ShareHost, 'catalog'>

/** Returns a resource for each step that uses one, in the order of the steps. */
export function scriptStepResources(host: Targets, scripts: readonly WorkflowScript[]): readonly StepResource[] {
  return scripts.flatMap(script => script.steps.flatMap(step => stepResource(host, script.id, step) ?? []))
}

/**
 * Returns null if the step uses nothing. Steps from a live preset can use resources that the control panel doesn't
 * have.
 */
function stepResource(host: Targets, scriptId: string, step: WorkflowStep): StepResource | null {
  const { id: stepId, moduleId, type, targetType, targetId, resourceId, displayName, targetName, resourceName } = step
  const resource = targetOf(host, step)
  const stepName = filledText(displayName, targetName, resourceName, resource?.name, targetId, resourceId)
  const origin = { stepId, scriptId, stepName }
  if (resource) return { ...resource, ...origin, meta: { ...resource.meta, ...structuredClone(step.meta) } }
  const { assetId } = step.meta
  if (!assetId) return null
  const id = filledText(targetId, resourceId, assetId)
  const meta = structuredClone(step.meta)
  const named = { moduleId, type: targetType || type, id, targetId, resourceId, name: stepName }
  return { ...named, ...origin, meta, isGone: true }
}

export function targetOf({ catalog }: Targets, step: WorkflowStep): CPResource | null {
  const { moduleId, targetId, resourceId, targetType, type } = step
  return catalog.resolveResource(moduleId, targetId || resourceId || '', targetType || type)
}

/** Returns false for steps without a target, such as pauses. */
export function hasTarget({ moduleId, type }: WorkflowStep): boolean {
  return moduleId !== 'workflow' && type !== 'wait' && type !== 'manual'
}

/** Returns the steps whose target is missing in the control panel. */
export function stepsWithoutTarget(host: Targets, scripts: readonly WorkflowScript[]): readonly WorkflowStep[] {
  const isMissing = (step: WorkflowStep) => hasTarget(step) && !containsTarget(step) && targetOf(host, step) === null
  const missing = scripts.flatMap(({ steps }) => steps).filter(isMissing)
  return missing.filter(({ targetType, type }) => canBeMissing(targetType || type))
}

/**
 * Returns false for expressions and colours, which belong to a model that may not be loaded, and for folders that can't
 * be run.
 */
export function canBeMissing(type: string): boolean {
  return !['expression', 'expressionFolder', 'modelStyle'].includes(type) && !isSortingFolder(type)
}

export function expandWorkflowShareResources(
  { catalog }: Targets,
  resources: readonly TabResource[],
): readonly TabResource[] {
  return withFolderMembers(resources, ({ moduleId = '', id }) => {
    return catalog.getTab(moduleId)?.getWorkflowFolderResources(id) ?? []
  })
}

import type { UnknownRecord } from '../../../../../../shared/records.ts'
import type { CPResource, TabResource } from '../../resource.ts'
import { bringsItsTarget } from '../../workflow/run/item-scene-steps.ts'
import { isFolderToSort } from '../../workflow/step-types.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { withFolderMembers } from '../folder-members.ts'
import type { ShareHost } from './share-host.ts'

/** What a step of a workflow uses, and whose step that is. */
export type StepResource = TabResource & {
  readonly moduleId: string
  readonly stepId: string
  readonly scriptId: string
  readonly stepName: string
  readonly meta: UnknownRecord
}

type Targets = Pick<ShareHost, 'catalog'>

/** One for each step that uses something, in the order of the workflows and their steps. */
export function scriptStepResources(host: Targets, scripts: readonly WorkflowScript[]): readonly StepResource[] {
  return scripts.flatMap(script => script.steps.flatMap(step => stepResource(host, script.id, step) ?? []))
}

/** The target of a step that a live preset has brought need not be in the panel. */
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
  return { moduleId, type: targetType || type, id, targetId, resourceId, name: stepName, ...origin, meta }
}

export function targetOf({ catalog }: Targets, step: WorkflowStep): CPResource | null {
  const { moduleId, targetId, resourceId, targetType, type } = step
  return catalog.resolveResource(moduleId, targetId || resourceId || '', targetType || type)
}

/** Waits and the like have no target. */
export function hasTarget({ moduleId, type }: WorkflowStep): boolean {
  return moduleId !== 'workflow' && type !== 'wait' && type !== 'manual'
}

/** Names of what the workflows want and their own panel does not have. */
export function missingAtHome(host: Targets, scripts: readonly WorkflowScript[]): readonly string[] {
  const isMissing = (step: WorkflowStep) => hasTarget(step) && !bringsItsTarget(step) && targetOf(host, step) === null
  const missing = scripts.flatMap(({ steps }) => steps).filter(isMissing)
  return missing
    .filter(({ targetType, type }) => isSharedType(targetType || type))
    .map(({ displayName, targetName, targetId }) => filledText(displayName, targetName, targetId))
}

/** Expressions and colours belong to their model, which need not be on stage now. Some folders have nothing to run. */
export function isSharedType(type: string): boolean {
  return !['expression', 'expressionFolder', 'modelStyle'].includes(type) && !isFolderToSort(type)
}

export function expandWorkflowShareResources(
  { catalog }: Targets,
  resources: readonly TabResource[],
): readonly TabResource[] {
  return withFolderMembers(resources, ({ moduleId = '', id }) => {
    return catalog.getTab(moduleId)?.getWorkflowFolderResources(id) ?? []
  })
}

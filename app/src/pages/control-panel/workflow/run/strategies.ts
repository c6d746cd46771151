import type { CPResource, TabResource, WorkflowExecutionStrategy } from '../../resource.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import type { PlayableStep } from '../records.ts'
import { lengthOr } from '../values.ts'

export function targetIdOf({ targetId, resourceId }: PlayableStep): string {
  return targetId ?? resourceId ?? ''
}

export function resourceOf(catalog: WorkflowCatalog, step: PlayableStep): CPResource | null {
  const id = targetIdOf(step)
  return id ? catalog.resolveResource(step.moduleId, id, step.type) : null
}

/** What a step says of its target by itself. */
export function bareResource(step: PlayableStep): TabResource {
  const { type, moduleId, targetName = '' } = step
  return { id: targetIdOf(step), type, moduleId, name: targetName }
}

/** Null for waits and pauses, and for what its tab cannot run. Ask anew each time: it tells the tab's present state. */
export function strategyFor(
  catalog: WorkflowCatalog,
  step: PlayableStep,
  resource: TabResource | null = resourceOf(catalog, step),
): WorkflowExecutionStrategy | null {
  return catalog.getTab(step.moduleId)?.getWorkflowExecutionStrategy(resource ?? bareResource(step)) ?? null
}

/** Depends on the type of a step alone, so its target need not be looked up. */
export function isApiBarrier(catalog: WorkflowCatalog, step: PlayableStep): boolean {
  return strategyFor(catalog, step, bareResource(step))?.apiBarrier === true
}

export interface StepDelays {
  /** Milliseconds. */
  readonly before: number
  readonly after: number
}

/** The step's own delays count more than those that its tab asks for. */
export function delaysOf(step: PlayableStep, strategy: WorkflowExecutionStrategy | null): StepDelays {
  const isAsked = Boolean(step.requireReload || strategy?.alwaysDelay)
  const asked = (delay: unknown) => (isAsked ? lengthOr(delay) : 0)
  return {
    before: lengthOr(step.preDelayMs) || asked(strategy?.preflightDelay),
    after: lengthOr(step.postDelayMs) || asked(strategy?.postExecuteDelay),
  }
}

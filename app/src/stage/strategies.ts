import type { Panel, TabId } from '../pages/control-panel/panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../pages/control-panel/resource.ts'
import type { CPTabBase } from '../pages/control-panel/tab-base.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'

export function targetIdOf({ targetId, resourceId }: PlayableStep): string {
  return targetId ?? resourceId ?? ''
}

/** Undefined for waits and pauses, which belong to no tab. */
function tabOf(panel: Panel, { moduleId }: PlayableStep): CPTabBase | undefined {
  return panel.getTab(moduleId as TabId)
}

/** Null for what its tab does not list now. */
export function resourceOf(panel: Panel, step: PlayableStep, type = step.type): TabResource | null {
  const id = targetIdOf(step)
  return (id && tabOf(panel, step)?.resolveWorkflowResource(id, type)) || null
}

/** What a step says of its target by itself. */
function bareResource(step: PlayableStep): TabResource {
  const { type, moduleId, targetName = '' } = step
  return { id: targetIdOf(step), type, moduleId, name: targetName }
}

/**
 * How its tab runs the step; null for what it cannot run. Ask anew each time: it tells the tab's present state. The
 * action and the barrier depend on the type alone, so for them the target need not be looked up.
 */
export function strategyFor(
  panel: Panel,
  step: PlayableStep,
  resource: TabResource | null = null,
): WorkflowExecutionStrategy | null {
  return tabOf(panel, step)?.getWorkflowExecutionStrategy(resource ?? bareResource(step)) ?? null
}

interface StepDelays {
  /** Milliseconds. */
  readonly before: number
  readonly after: number
}

/** The step's own delays count more than those that its tab asks for. */
export function delaysOf(
  { requireReload, preDelayMs, postDelayMs }: PlayableStep,
  strategy: WorkflowExecutionStrategy | null,
): StepDelays {
  const isAsked = Boolean(requireReload || strategy?.alwaysDelay)
  return {
    before: preDelayMs || (isAsked && strategy?.preflightDelay) || 0,
    after: postDelayMs || (isAsked && strategy?.postExecuteDelay) || 0,
  }
}

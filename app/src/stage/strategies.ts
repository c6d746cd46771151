import type { Panel, TabId } from '../pages/control-panel/panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../pages/control-panel/resource.ts'
import type { CPTabBase } from '../pages/control-panel/tab-base.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'

export function targetIdOf({ targetId, resourceId }: PlayableStep): string {
  return targetId ?? resourceId ?? ''
}

/** Undefined for wait and pause steps, which belong to no tab. */
function tabOf(panel: Panel, { moduleId }: PlayableStep): CPTabBase | undefined {
  return panel.getTab(moduleId as TabId)
}

/** Null if the tab does not list the step's target now. */
export function resourceOf(panel: Panel, step: PlayableStep, type = step.type): TabResource | null {
  const id = targetIdOf(step)
  return (id && tabOf(panel, step)?.resolveWorkflowResource(id, type)) || null
}

/** Returns true if the tab has not been able to read its list, so that its contents are unknown. */
export function isNotLoaded(tabs: Pick<Panel, 'getTab'>, tabId: string): boolean {
  const isList = tabId === 'models' || tabId === 'items' || tabId === 'backgrounds'
  return isList && tabs.getTab(tabId)?._hasFetched === false
}

/** Describes the target of a step by the step's own members. */
function resourceFromStep(step: PlayableStep): TabResource {
  const { type, moduleId, targetName = '' } = step
  return { id: targetIdOf(step), type, moduleId, name: targetName }
}

/**
 * Returns how the tab runs the step, or null if it can't run the step. Don't keep the result, since it depends on the
 * tab's current state. `action` and `apiBarrier` depend only on the step's type, so they don't need `resource`.
 */
export function strategyFor(
  panel: Panel,
  step: PlayableStep,
  resource: TabResource | null = null,
): WorkflowExecutionStrategy | null {
  return tabOf(panel, step)?.getWorkflowExecutionStrategy(resource ?? resourceFromStep(step)) ?? null
}

interface StepDelays {
  /** Milliseconds. */
  readonly before: number
  readonly after: number
}

/** Takes the step's own delays, or else those of its tab. */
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

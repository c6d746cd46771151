import { domainOf, pendingDomains } from '../../../../stage/reload-need.ts'
import { targetIdOf } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import { runStartMs, stepLength } from '../timeline-model.ts'
import type { PlayableStep, WorkflowScript, WorkflowStep } from '../workflow-records.ts'

/** Returns the enabled steps that can't run until the model has been reloaded with changed settings. */
export function stepsNeedingReload<Step extends PlayableStep>(
  panel: Panel,
  allSteps: readonly Step[],
): readonly Step[] {
  const steps = allSteps.filter(({ enabled }) => enabled)
  if (loadsOtherModel(panel, steps)) return []
  const { expressions, backgrounds, colorOverlay } = pendingDomains(panel.getModelConfigReloadState())
  const waiting = {
    expressions: expressions || panel.getTab('expressions')?.hasPendingWorkflowReload(),
    backgrounds,
    colorOverlay: colorOverlay || panel.getTab('postfx')?._coPanel.hasPendingWorkflowReload(),
  }
  return steps.filter(step => {
    const domain = domainOf(step)
    return domain !== null && (step.requireReload || waiting[domain])
  })
}

/** Returns the part of a workflow that the loaded model plays: the enabled steps before another model is loaded. */
export function stepsOfLoadedModel(panel: Panel, script: WorkflowScript): readonly WorkflowStep[] {
  const playheadMs = runStartMs(script)
  const steps = script.steps.filter(step => step.enabled && step.startMs + stepLength(step) > playheadMs)
  const switches = steps.filter(step => loadsOtherModel(panel, [step]))
  const endMs = Math.min(...switches.map(({ startMs }) => startMs))
  return steps.filter(({ startMs }) => startMs < endMs)
}

/** True when a step loads another model. What later steps need is known only after that. */
export function loadsOtherModel(panel: Panel, steps: readonly PlayableStep[]): boolean {
  const current = panel.modelInfo?.modelID || panel.getTab('models')?._currentModelID || ''
  return steps.some(step => {
    const target = step.moduleId === 'models' || step.type === 'model' ? targetIdOf(step) : ''
    return target !== '' && target !== current
  })
}

import { domainOf, pendingDomains } from '../../../../stage/reload-need.ts'
import { targetIdOf } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import type { PlayableStep } from '../workflow-records.ts'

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

/** True when a step loads another model. What later steps need is known only after that. */
export function loadsOtherModel(panel: Panel, steps: readonly PlayableStep[]): boolean {
  const current = panel.modelInfo?.modelID || panel.getTab('models')?._currentModelID || ''
  return steps.some(step => {
    const target = step.moduleId === 'models' || step.type === 'model' ? targetIdOf(step) : ''
    return target !== '' && target !== current
  })
}

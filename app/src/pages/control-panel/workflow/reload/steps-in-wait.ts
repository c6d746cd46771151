import { domainOf, domainsInWait } from '../../../../stage/reload-need.ts'
import { targetIdOf } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import type { PlayableStep } from '../workflow-records.ts'

/** Steps that can run only once the model has taken over changed settings. Before a show it is reloaded for them. */
export function stepsInWait<Step extends PlayableStep>(panel: Panel, allSteps: readonly Step[]): readonly Step[] {
  const steps = allSteps.filter(({ enabled }) => enabled)
  if (bringsOtherModel(panel, steps)) return []
  const { expressions, backgrounds, colorOverlay } = domainsInWait(panel.getModelConfigReloadState())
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

/** What the steps after it find is known only then. */
export function bringsOtherModel(panel: Panel, steps: readonly PlayableStep[]): boolean {
  const current = panel.modelInfo?.modelID || panel.getTab('models')?._currentModelID || ''
  return steps.some(step => {
    const target = step.moduleId === 'models' || step.type === 'model' ? targetIdOf(step) : ''
    return target !== '' && target !== current
  })
}

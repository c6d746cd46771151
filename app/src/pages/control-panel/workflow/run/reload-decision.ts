/*
 * Decides from a run's steps whether the model has to reload first. Steps that are switched off
 * don't count, and a step that switches to another model rules the reload out. Otherwise one sign
 * is enough: a flagged step, a pending reload in a tab whose domain the steps use, or the panel's
 * reload state.
 */
import type { PlaybackHost } from '../host.ts'
import type { PlayableStep } from '../records.ts'
import { domainOf, domainsOf, needsApplyFor } from './reload-need.ts'
import { targetIdOf } from './strategies.ts'
import { operationsOf } from './tab-operations.ts'

/** Whether the model must take over changed settings before these steps can run. */
export function needsReloadBefore(host: PlaybackHost, allSteps: readonly PlayableStep[]): boolean {
  const steps = allSteps.filter(step => step.enabled !== false)
  // The other model is asked after the switch
  if (switchesModel(host, steps)) return false
  // The flag alone doesn't count: the step must also belong to a reload domain.
  if (steps.some(step => step.requireReload && domainOf(step))) return true
  const used = domainsOf(steps)
  const expressions = operationsOf(host.catalog.getTab('expressions'))
  const overlays = operationsOf(host.catalog.getTab('postfx'))._coPanel
  if (used.expressions && expressions.hasPendingWorkflowReload?.()) return true
  if (used.colorOverlay && overlays?.hasPendingWorkflowReload()) return true
  return needsApplyFor(steps, host.cp.getModelConfigReloadState())
}

function switchesModel({ cp, catalog }: PlaybackHost, steps: readonly PlayableStep[]): boolean {
  // While neither source knows the model this is empty, so a model step with any target counts as
  // a switch.
  const current = cp.modelInfo?.modelID || operationsOf(catalog.getTab('models'))._currentModelID || ''
  return steps.some(step => {
    const target = step.moduleId === 'models' || step.type === 'model' ? targetIdOf(step) : ''
    return target !== '' && target !== current
  })
}

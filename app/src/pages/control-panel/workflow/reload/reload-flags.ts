import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import type { PlayableStep, WorkflowStep } from '../workflow-records.ts'

/** The status before and after a reload of the model or a restart of VTube Studio. */
export interface Reload {
  readonly before: ModelConfigReloadStatus
  readonly after: ModelConfigReloadStatus
  /** False when nothing had to be reloaded after all. */
  readonly wasNeeded: boolean
  readonly wasRestart: boolean
}

/** True when steps of this type can run after the reload. */
export function runsAfter({ type }: Pick<PlayableStep, 'type'>, { before, after, wasNeeded }: Reload): boolean {
  const [old, now] = [before.domains, after.domains]
  if (type === 'background' || type === 'backgroundFolder') {
    return old.backgrounds.needsReload && !now.backgrounds.needsReload && !now.backgrounds.needsRestart
  }
  if (type === 'expression' || type === 'expressionFolder') {
    return old.expressions.needsReload && !now.expressions.needsReload
  }
  return type === 'co_light' ? !now.colorOverlay.needsReload : wasNeeded
}

/** Returns the steps without the reload flags of those that are ready. Null when no step has such a flag. */
export function withoutReloadFlags(
  steps: readonly WorkflowStep[],
  isReady: (step: WorkflowStep) => boolean,
): WorkflowStep[] | null {
  if (!steps.some(step => step.requireReload && isReady(step))) return null
  return steps.map(step =>
    step.requireReload && isReady(step) ? { ...step, requireReload: false, reloadReason: '' } : step,
  )
}

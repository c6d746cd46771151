import { isRecord } from '../../../shared/records.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { i18n } from '../services/i18n.ts'
import { reasonOf } from '../services/user-language.ts'
import { showError, showToast } from '../utils/toast.ts'

/** Operations without an answer have not failed. */
export function hasFailed(result: unknown): boolean {
  return isRecord(result) && result.success === false
}

/** Turns the lighting off that the last show has left. The user has not put it there. */
export function isAutomaticOverlayOff({ meta }: Pick<PlayableStep, 'meta'>): boolean {
  return meta?.runtimeCleanupColorOverlay === true
}

/** Tells of a step that ended the show. Lighting that only could not be turned off leaves a show that has played. */
export function tellOfFailedStep(step: PlayableStep, result: unknown): 'failed' | 'completed' {
  console.warn('[Workflow] runtime step failed:', step, result)
  if (isAutomaticOverlayOff(step)) {
    showToast(reasonIn(result) || i18n.t('cp.playbackCleanup.colorOverlayStillBusy'), 'warning', 30_000)
    return 'completed'
  }
  showError(failureText(step, result))
  return 'failed'
}

export function failureText({ targetName, targetId, type }: PlayableStep, result: unknown): string {
  return reasonIn(result) || i18n.t('workflow.stepFailed', { name: targetName || targetId || type })
}

function reasonIn(result: unknown): string {
  return isRecord(result) ? reasonOf(result) : ''
}

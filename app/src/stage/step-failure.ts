import { isRecord } from '../../../shared/records.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { i18n } from '../services/i18n.ts'
import { reasonOf } from '../services/user-language.ts'
import { showError, showToast } from '../utils/toast.ts'

/** Returns true if the answer reports a failure. Some operations return nothing when they succeed. */
export function hasFailed(result: unknown): boolean {
  return isRecord(result) && result.success === false
}

/** Returns true for the step that turns off the lighting of the last show. The launcher adds it, not the user. */
export function isAutomaticOverlayOff({ meta }: Pick<PlayableStep, 'meta'>): boolean {
  return meta?.runtimeCleanupColorOverlay === true
}

/** Shows why a step has ended the show. Returns `completed` if only the lighting could not be turned off. */
export function showStepFailure(step: PlayableStep, result: unknown): 'failed' | 'completed' {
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

/*
 * Words the failure of a step and reports it to the user and the console. The returned value tells
 * the caller how the show counts as ended. ScriptRun uses failureText alone and shows the text
 * itself.
 */
import { isRecord } from '../../../../../../shared/records.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showToast } from '../../../../utils/toast.ts'
import type { PlayableStep } from '../records.ts'
import { filledText } from '../values.ts'
import { isAutomaticOverlayOff } from './clear-stage.ts'

/** Tells of a step that ended the show. Lighting that only could not be turned off leaves a show that has played. */
export function tellOfFailedStep(step: PlayableStep, result: unknown): 'failed' | 'stopped' {
  if (isAutomaticOverlayOff(step)) {
    console.warn('[Workflow] automatic ColorOverlay cleanup was not confirmed:', result)
    showToast(reasonIn(result) || i18n.t('cp.playbackCleanup.colorOverlayStillBusy'), 'warning', 30_000)
    return 'stopped'
  }
  console.warn('[Workflow] runtime step failed:', step, result)
  showToast(failureText(step, result), 'error', 30_000)
  return 'failed'
}

export function failureText({ targetName, targetId, type }: PlayableStep, result: unknown): string {
  const name = filledText(targetName, targetId, type) || '工作流步骤'
  // A reason in the result wins; the step's name appears only without one.
  return reasonIn(result) || `${name}执行失败`
}

/**
 * Empty for results that aren't records, such as undefined, so that the callers' fallback texts
 * apply.
 */
function reasonIn(result: unknown): string {
  return isRecord(result) ? reasonOf(result) : ''
}

import { waitFor } from '../../../../../../shared/async/exact-wait.ts'
import { isConnectionLost, isNobodyOnStage } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { whyVtsIsClosed } from '../../../../services/late-answer.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { warnOfVts } from '../../../../stage/vts-warning.ts'
import { showWarning } from '../../../../utils/toast.ts'

/** VTube Studio may not answer for this long while it changes its lighting or loads a large model. */
const timeoutMs = 30_000
/** Time for the user to find VTube Studio's question whether the launcher may connect. */
const permissionTimeoutMs = 120_000
const retryMs = 500

/** Waits until VTube Studio answers. False when it doesn't, after the user has been told. */
export async function vtsAnswers(signal: AbortSignal): Promise<boolean> {
  const began = Date.now()
  let hasAsked = false
  while (!signal.aborted) {
    const answer = await apiService.cpGetCurrentModel()
    // Without a model the run can begin too: one of its steps may load a model
    if (answer.success || isNobodyOnStage(answer)) return true
    const closedReason = await whyVtsIsClosed()
    const asksPermission = !closedReason && answer.reason === 'permission_asked'
    if (!hasAsked && asksPermission) warnOfVts(reasonOf(answer))
    hasAsked ||= asksPermission
    const isLate = Date.now() > began + (hasAsked ? permissionTimeoutMs : timeoutMs)
    if (closedReason || isLate || !(asksPermission || isConnectionLost(answer))) {
      const closedText = closedReason === 'disk-away' ? 'vts.diskAway' : 'workflow.vtsClosed'
      if (!asksPermission) warnOfVts(closedReason ? i18n.t(closedText) : reasonOf(answer))
      return false
    }
    await waitFor(retryMs, signal)
  }
  return false
}

/**
 * True when one of VTube Studio's own windows is open, which blocks items, hotkeys, effects and models. The user is
 * then told what to close. False when VTube Studio doesn't answer.
 */
export async function isWindowOpenInVts(): Promise<boolean> {
  const answer = await apiService.cpGetItems(false)
  const isOpen = answer.success && answer.canLoadItemsRightNow === false
  if (isOpen) showWarning(i18n.t('workflow.vtsWindowOpen'))
  return isOpen
}

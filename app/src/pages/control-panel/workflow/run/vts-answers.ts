import { waitFor } from '../../../../../../shared/async/exact-wait.ts'
import { isConnectionLost, isNobodyOnStage } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { isVtsClosed } from '../../../../services/late-answer.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { warnOfVts } from '../../../../stage/vts-warning.ts'

/** VTube Studio may be silent for that long over a change of its lighting, or a large model. */
const patienceMs = 30_000
/** The user has to find the question in VTube Studio whether the launcher may come in. */
const questionMs = 120_000
const lookAgainMs = 500

/** A show that nobody would see is not to begin. False when VTube Studio does not answer, and the user knows it. */
export async function vtsAnswers(signal: AbortSignal): Promise<boolean> {
  const began = Date.now()
  let isAsked = false
  while (!signal.aborted) {
    const answer = await apiService.cpGetCurrentModel()
    // A show may bring the first model itself
    if (answer.success || isNobodyOnStage(answer)) return true
    const isClosed = await isVtsClosed()
    const asksNow = !isClosed && answer.reason === 'permission_asked'
    if (!isAsked && asksNow) warnOfVts(reasonOf(answer))
    isAsked ||= asksNow
    const isLate = Date.now() > began + (isAsked ? questionMs : patienceMs)
    if (isClosed || isLate || !(asksNow || isConnectionLost(answer))) {
      if (!asksNow) warnOfVts(isClosed ? i18n.t('workflow.vtsClosed') : reasonOf(answer))
      return false
    }
    await waitFor(lookAgainMs, signal)
  }
  return false
}

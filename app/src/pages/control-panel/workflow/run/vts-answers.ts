import type { StopSign } from '../../../../../../shared/async/stop-sign.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { isNoModelResult, isTransportError, isVtsClosed } from '../../../../services/late-answer.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'

/** VTube Studio may be silent for that long over a change of its lighting, or a large model. */
const patienceMs = 30_000
const lookAgainMs = 500

/** A show that nobody would see is not to begin. False when VTube Studio does not answer, and the user knows it. */
export async function vtsAnswers(sign: StopSign): Promise<boolean> {
  const patience = Date.now() + patienceMs
  while (!sign.isUp) {
    const answer = await apiService.cpGetCurrentModel()
    // A show may bring the first model itself
    if (answer.success || isNoModelResult(answer)) return true
    if (await isVtsClosed()) return refuse(i18n.t('workflow.vtsClosed'))
    if (!isTransportError(answer) || Date.now() > patience) return refuse(reasonOf(answer))
    await sign.waitFor(lookAgainMs)
  }
  return false
}

function refuse(reason: string): false {
  showWarning(reason)
  return false
}

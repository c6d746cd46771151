import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { showWarning } from '../../../utils/toast.ts'

/** Restarts VTube Studio so that it finds new models. Returns false, after a warning, if it did not start again. */
export async function restartForModels(): Promise<boolean> {
  const answer = await new VtsStart(configService.getVtsPath() ?? '').restartVts()
  // The user has cancelled it, so show no warning
  if (!answer.success && !answer.cancelled) showWarning(reasonOf(answer) || i18n.t('cp.startVtsFailed'))
  return answer.success
}

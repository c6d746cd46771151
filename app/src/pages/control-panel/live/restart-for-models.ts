import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { showWarning } from '../../../utils/toast.ts'

/** Lets VTube Studio find new models. False when it did not come back, which the user has been told. */
export async function restartForModels(): Promise<boolean> {
  const answer = await new VtsStart(configService.getVtsPath() ?? '').restartVts()
  // Nobody has to be told of his own No
  if (!answer.success && !answer.cancelled) showWarning(reasonOf(answer) || i18n.t('cp.startVtsFailed'))
  return answer.success
}

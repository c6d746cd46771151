import { isSet } from '../config/addresses.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { reasonOf } from '../services/user-language.ts'
import { showError } from './toast.ts'

/** Opens an address in the user's browser or payment app. On a failure it shows an error and returns false. */
export async function openExternalUrl(address: string): Promise<boolean> {
  if (!isSet(address)) {
    showError(i18n.t('browser.unset'))
    return false
  }
  const answer = await apiService.openExternal(address)
  if (!answer.success) showError(i18n.t('browser.notOpened', { reason: reasonOf(answer) }))
  return answer.success
}

import { failure, type Result } from '../../../shared/results.ts'
import { isSet } from '../config/addresses.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { showError } from './toast.ts'

/** Opens an address in the user's own browser or payment program. False, and said to the user, when nothing took it. */
export async function openExternalUrl(address: string): Promise<boolean> {
  if (!isSet(address)) {
    showError(i18n.t('browser.unset'))
    return false
  }
  const { success, error = '' }: Result = await launcher.openExternal(address).catch(failure)
  if (!success) showError(i18n.t('browser.notOpened', { reason: inUserLanguage(error) }))
  return success
}

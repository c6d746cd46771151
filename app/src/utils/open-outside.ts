import { failure } from '../../../shared/results.ts'
import { i18n } from '../services/i18n.ts'
import { showError } from './toast.ts'

/** Opens an address in the user's own browser. */
export async function openOutside(address: string): Promise<void> {
  const { success, error: reason = '' } = await launcher.openExternal(address).catch(failure)
  if (!success) showError(i18n.t('browser.notOpened', { reason }))
}

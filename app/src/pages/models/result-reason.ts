import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'

/** Returns why an operation failed, in the user's language. */
export function modelsResultReason(result: object): string {
  return reasonOf(result) || i18n.t('models.unknownError')
}

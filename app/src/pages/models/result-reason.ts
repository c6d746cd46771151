import type { Result } from '../../../../shared/results.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'

/** Why something failed, in the user's language. */
export function modelsResultReason(result: object): string {
  return reasonOf(result) || i18n.t('models.unknownError')
}

/** The same as the backend wrote it, for messages that begin in Chinese. Their user reads both in one language. */
export function modelsPlainReason(result: Result): string {
  return result.error || result.message || '未知错误'
}

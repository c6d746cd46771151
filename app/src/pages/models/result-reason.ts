import { isRecord, textOf } from '../../../../shared/records.ts'
import type { Result } from '../../../../shared/results.ts'
import { i18n } from '../../services/i18n.ts'

/** Why something failed, in the language of the interface as far as the backend speaks it. */
export function modelsResultReason(result: object): string {
  return textIn(result, 'error') || messageOf(result) || i18n.t('models.unknownError')
}

/** The same in the backend's own language, with the user's below it where the backend speaks that too. */
export function modelsPlainReason(result: Result): string {
  const reason = result.error || result.message || '未知错误'
  const translated = textIn(result, 'error')
  return translated && translated !== reason ? `${reason}\n\n${translated}` : reason
}

/** What the backend thinks would help. */
export function modelsSuggestion(result: object): string {
  return textIn(result, 'suggestion')
}

/** The backend writes Chinese, and other languages beside it. */
function textIn(result: object, member: string): string {
  const texts = isRecord(result) ? result : {}
  return endingsByLanguage[i18n.getLanguage()].map(ending => textOf(texts[member + ending])).find(Boolean) ?? ''
}

const endingsByLanguage = {
  'zh-CN': ['', '_en'],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

/** `apiService` gives a failure without any text the message "error". */
function messageOf(result: object): string {
  const message = isRecord(result) ? textOf(result.message) : ''
  return message === 'error' ? '' : message
}

import { textOf } from '../../../shared/records.ts'
import { payloadOf } from '../../../shared/results.ts'
import { showWarning } from '../utils/toast.ts'
import { i18n } from './i18n.ts'

/** Shows the warning that an answer can carry, such as about a damaged file that was restored. */
export function showWarningOf(answer: unknown): void {
  const warning = textOf(payloadOf(answer)[memberByLanguage[i18n.getLanguage()]])
  if (warning) showWarning(warning)
}

const memberByLanguage = { 'zh-CN': 'warning', 'en-US': 'warning_en', 'ja-JP': 'warning_ja' } as const

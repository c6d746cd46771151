import { textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { Language } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'

/** Language of failure messages. The Chinese edition always uses Chinese, and the global edition never does. */
export function modelsFailureLanguage(isGlobal: boolean): Language {
  if (!isGlobal) return 'zh-CN'
  return i18n.getLanguage() === 'ja-JP' ? 'ja-JP' : 'en-US'
}

/** Returns a text such as `error` from a failed result, translated if the result has `error_en` or `error_ja`. */
export function textInLanguage(result: object, member: string, language: Language): string {
  const texts: UnknownRecord = { ...result }
  return languageSuffixes[language].map(suffix => textOf(texts[member + suffix])).find(Boolean) ?? ''
}

const languageSuffixes: Readonly<Record<Language, readonly string[]>> = {
  'zh-CN': [''],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

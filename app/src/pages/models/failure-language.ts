import { textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { Language } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'

/** The languages in which failures are explained: each edition has its own, whatever the launcher is shown in. */
export function modelsFailureLanguage(isGlobal: boolean): Language {
  if (!isGlobal) return 'zh-CN'
  return i18n.getLanguage() === 'ja-JP' ? 'ja-JP' : 'en-US'
}

/** A member of a failed result, such as `error`, which may have other languages beside it. */
export function textInLanguage(result: object, member: string, language: Language): string {
  const texts: UnknownRecord = { ...result }
  return endings[language].map(ending => textOf(texts[member + ending])).find(Boolean) ?? ''
}

const endings: Readonly<Record<Language, readonly string[]>> = {
  'zh-CN': [''],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

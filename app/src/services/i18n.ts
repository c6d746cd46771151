import { Generation } from '../../../shared/async/generation.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { features, type Language } from '../config/features.ts'
import { configService } from './config-service.ts'

export type TextParameters = Readonly<Record<string, string | number>>

const langNames: Readonly<Record<Language, string>> = { 'zh-CN': '简体中文', 'en-US': 'English', 'ja-JP': '日本語' }

/** Loaded text tables, by language. */
const tables = new Map<Language, UnknownRecord>()
/** The current language. `texts` is empty until its file has been read. */
let current: { readonly language: Language; readonly texts: UnknownRecord } = { language: 'zh-CN', texts: {} }
/** Ignores the file of an earlier choice if it arrives after that of a later one. */
const choices = new Generation()

export const i18n = {
  langNames,

  async init(): Promise<void> {
    const language = startLanguage()
    current = { language, texts: {} }
    current = { language, texts: await loadTable(language) }
    console.log('[i18n] Initialized with language:', language)
  },

  /**
   * Returns the text in the current language. The second argument is a fallback for a missing key, or the text's
   * parameters.
   */
  t(key: string, params?: string | TextParameters): string {
    const fallback = typeof params === 'string' ? params : key
    const text = lookUp(key)
    if (text === undefined) console.warn('[i18n] Missing translation:', key)
    if (typeof text !== 'string') return fallback
    if (typeof params === 'string') return text
    return fillIn(text, params ?? {})
  },

  /** Switches to another language. False if the program doesn't support it. */
  async setLanguage(code: string): Promise<boolean> {
    if (!isLanguage(code)) {
      console.warn('[i18n] Unsupported language:', code)
      return false
    }
    const choice = choices.begin()
    const texts = await loadTable(code)
    if (!choice.current) return true
    current = { language: code, texts }
    configService.setLanguage(code)
    window.dispatchEvent(new CustomEvent('languageChanged', { detail: { lang: code } }))
    console.log('[i18n] Language changed to:', code)
    return true
  },

  getLanguage(): Language {
    return current.language
  },

  /** Updates the elements whose markup names a text key, and the window's title. */
  updatePageTexts(): void {
    document.title = i18n.t('app.title')
    for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]')) {
      element.textContent = i18n.t(element.dataset.i18n ?? '')
    }
    for (const element of document.querySelectorAll<HTMLInputElement>('[data-i18n-placeholder]')) {
      element.placeholder = i18n.t(element.dataset.i18nPlaceholder ?? '')
    }
    for (const element of document.querySelectorAll<HTMLElement>('[data-i18n-title]')) {
      element.title = i18n.t(element.dataset.i18nTitle ?? '')
    }
  },

  getSupportedLanguages(): readonly { readonly code: Language; readonly name: string }[] {
    return (Object.keys(langNames) as Language[]).map(code => ({ code, name: langNames[code] }))
  },
}

/**
 * Replaces the placeholders of a text with values. Values may contain braces themselves, such as a model's name.
 * `{count} {count|step|steps}` chooses the word that fits the number.
 */
export function fillIn(text: string, values: TextParameters): string {
  return text.replace(
    /\{(\w+)(?:\|([^{}|]*)\|([^{}|]*))?\}/g,
    (placeholder, name, singular?: string, plural?: string) => {
      if (!Object.hasOwn(values, name)) return placeholder
      if (singular === undefined || plural === undefined) return `${values[name]}`
      return plurals.select(Number(values[name])) === 'one' ? singular : plural
    },
  )
}
/** Plural rules of English. The other languages have one form for all numbers. */
const plurals = new Intl.PluralRules('en-US')

/** Returns all texts of a group in the current language. */
export function textsIn(group: string): UnknownRecord {
  const texts = current.texts[group]
  return isRecord(texts) ? texts : noTexts
}
const noTexts: UnknownRecord = {}

function startLanguage(): Language {
  const { defaultLanguage, supportedLanguages } = features.getFeatures()
  const stored = features.isCN() ? null : configService.getLanguage()
  return supportedLanguages.find(code => code === stored) ?? defaultLanguage
}

function isLanguage(code: string): code is Language {
  return Object.hasOwn(langNames, code)
}

/** Returns the Chinese texts if a language's file can't be read. The next switch tries again. */
async function loadTable(code: Language): Promise<UnknownRecord> {
  const loaded = tables.get(code)
  if (loaded) return loaded
  try {
    const table = await readTable(code)
    tables.set(code, table)
    return table
  } catch (error) {
    console.error('[i18n] Failed to load', code, error)
    return code === 'zh-CN' ? {} : loadTable('zh-CN')
  }
}

async function readTable(code: Language): Promise<UnknownRecord> {
  const response = await fetch(`i18n/${code}.json`)
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const table: unknown = await response.json()
  if (!isRecord(table)) throw new Error('The file holds no texts')
  return table
}

/** Looks up a text key. Returns undefined when it is missing, and a record when it names a group of texts. */
function lookUp(key: string): unknown {
  let found: unknown = current.texts
  for (const part of key.split('.')) {
    if (!isRecord(found) || !Object.hasOwn(found, part)) return undefined
    found = found[part]
  }
  return found
}

Object.assign(globalThis, { i18n })

import type { Text } from '../../shared/text.ts'
import { readSettings } from './renderer-state.ts'

/**
 * Language of the page and of the system's dialogs. The Chinese edition is always Chinese; the global one defaults to
 * English.
 */
export function pageLanguage(globalEdition: boolean): keyof Text {
  return globalEdition ? languageOf(chosenLanguage(), 'en') : 'zh'
}

export function isChineseEdition(): boolean {
  return process.env.LAUNCHER_EDITION === 'cn'
}

/**
 * Returns the language in the user's settings. Null when they can't be read: the error box needs a language even then.
 */
export function chosenLanguage(): unknown {
  try {
    return readSettings().language
  } catch {
    return null
  }
}

/** Returns the language of `chosen`, or of `fallback` if the user has chosen none. */
export function languageOf(chosen: unknown, fallback: string): keyof Text {
  const code = typeof chosen === 'string' && chosen ? chosen : fallback
  if (code.startsWith('ja')) return 'ja'
  return /^(?!zh)[a-z]{2}/.test(code) ? 'en' : 'zh'
}

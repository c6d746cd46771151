import type { Text } from '../../shared/text.ts'
import { readSettings } from './renderer-state.ts'

/** What native boxes speak, too: the Chinese edition has one language, the global one begins in English. */
export function pageLanguage(globalEdition: boolean): keyof Text {
  return globalEdition ? languageOf(chosenLanguage(), 'en') : 'zh'
}

/** The settings may be what has failed. */
export function chosenLanguage(): unknown {
  try {
    return readSettings().language
  } catch {
    return null
  }
}

/** The language that the user has chosen, or else the other one, such as the system's. */
export function languageOf(chosen: unknown, other: string): keyof Text {
  const code = typeof chosen === 'string' && chosen ? chosen : other
  if (code.startsWith('ja')) return 'ja'
  return /^(?!zh)[a-z]{2}/.test(code) ? 'en' : 'zh'
}

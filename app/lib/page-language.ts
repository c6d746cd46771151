import { isRecord } from '../../shared/records.ts'
import type { Text } from '../../shared/text.ts'
import { readSharedRendererStateKey } from './renderer-state.ts'

/** What native boxes speak, too: the Chinese edition has one language, the global one begins in English. */
export function pageLanguage(globalEdition: boolean): keyof Text {
  return globalEdition ? languageOf(chosenLanguage(), 'en') : 'zh'
}

/** The settings may be what has failed. */
export function chosenLanguage(): unknown {
  try {
    const settings = readSharedRendererStateKey('vessarine_config')
    return isRecord(settings) ? settings.language : null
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

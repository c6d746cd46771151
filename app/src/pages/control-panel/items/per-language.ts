import type { Language } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'

/** Caches a value that many cards share, and makes it again when the language changes. */
export function perLanguage<Value>(make: () => Value): () => Value {
  let made: { readonly language: Language; readonly value: Value } | undefined
  return () => {
    const language = i18n.getLanguage()
    if (made?.language !== language) made = { language, value: make() }
    return made.value
  }
}

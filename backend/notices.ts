import type { Text, Warnings } from '../shared/text.ts'

let pendingWarnings: readonly Text[] = []

/** Adds a warning for the user to the next result, for code that has no result of its own to put it into. */
export function warnUser(notice: Text): void {
  pendingWarnings = [...pendingWarnings, notice]
}

/** Returns the warnings since the last call, as members of a result. */
export function takeWarnings(): Warnings {
  if (pendingWarnings.length === 0) return {}
  const warnings = pendingWarnings
  pendingWarnings = []
  const lines = (language: keyof Text) => [...new Set(warnings.map(notice => notice[language]))].join('\n')
  return { warning: lines('zh'), warning_en: lines('en'), warning_ja: lines('ja') }
}

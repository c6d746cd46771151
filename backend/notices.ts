import type { Text, Warnings } from '../shared/text.ts'

let waiting: readonly Text[] = []

/**
 * Something that the user should know although nothing has failed. Whoever finds it out is mostly too deep down to answer
 * the user, so the next result takes it along.
 */
export function tellUser(notice: Text): void {
  waiting = [...waiting, notice]
}

/** The members of a result for everything that was to be told since the last one. */
export function takeWarnings(): Warnings {
  if (waiting.length === 0) return {}
  const told = waiting
  waiting = []
  const lines = (language: keyof Text) => [...new Set(told.map(notice => notice[language]))].join('\n')
  return { warning: lines('zh'), warning_en: lines('en'), warning_ja: lines('ja') }
}

/** A message of our own in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** The language that the user has chosen, or else the other one, such as the system's. */
export function languageOf(chosen: unknown, other: string): keyof Text {
  const code = typeof chosen === 'string' && chosen ? chosen : other
  if (code.startsWith('ja')) return 'ja'
  return /^(?!zh)[a-z]{2}/.test(code) ? 'en' : 'zh'
}

/** For places that pass on one text whatever the user's language. */
export function inBoth({ zh, en }: Pick<Text, 'zh' | 'en'>): string {
  return `${zh} (${en})`
}

/** A message in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** A warning for the user that any answer can contain. */
export interface Warnings {
  readonly warning?: string
  readonly warning_en?: string
  readonly warning_ja?: string
}

/** Returns the Chinese and the English text in one, for callers that don't know the user's language. */
export function chineseAndEnglish({ zh, en }: Pick<Text, 'zh' | 'en'>): string {
  return `${zh} (${en})`
}

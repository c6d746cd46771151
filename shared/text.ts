/** A message of our own in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** Members of any answer that tell the user something by the way. */
export interface Warnings {
  readonly warning?: string
  readonly warning_en?: string
  readonly warning_ja?: string
}

/** For places that pass on one text whatever the user's language. */
export function inBoth({ zh, en }: Pick<Text, 'zh' | 'en'>): string {
  return `${zh} (${en})`
}

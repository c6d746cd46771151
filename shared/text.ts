/** A message of our own in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** For places that pass on one text whatever the user's language. */
export function inBoth({ zh, en }: Pick<Text, 'zh' | 'en'>): string {
  return `${zh} (${en})`
}

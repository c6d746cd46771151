/** A message of our own in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

type Halves = Pick<Text, 'zh' | 'en'>

/** Invisible, and no keyboard has it: it marks texts of ours and no name that a user has given. */
const mark = '\u2063'

/** For places that pass on one text whatever the user's language. The page shows only the half that its user reads. */
export function inBoth({ zh, en }: Halves): string {
  return `${mark}${zh}${mark} (${en}${mark})`
}

/** Replaces what `inBoth` has written, wherever it stands in a text. */
export function replaceBoth(text: string, choose: (halves: Halves) => string): string {
  return text.replace(bothHalves, (_all, zh: string, en: string) => choose({ zh, en }))
}

const bothHalves = new RegExp(`${mark}([^${mark}]*)${mark} \\(([^${mark}]*)${mark}\\)`, 'g')

import { filledMembers, textOf, type UnknownRecord } from './records.ts'

/** A message in all languages of the interface. */
export interface Text<Content = string> {
  readonly zh: Content
  readonly en: Content
  readonly ja: Content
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

/** Returns the members in which an answer has a text in each language, such as `error`, `error_en` and `error_ja`. */
export function textMembers<Name extends string>(name: Name, { zh, en, ja }: Text) {
  const members = { [name]: zh, [`${name}_en`]: en, [`${name}_ja`]: ja }
  return members as Readonly<Record<Name | `${Name}_en` | `${Name}_ja`, string>>
}

/** Returns the members in which a failed answer has its reason, so that another answer can pass them on. */
export function errorMembersOf(answer: object) {
  const { error, error_en, error_ja }: UnknownRecord = { ...answer }
  return filledMembers({ error: textOf(error), error_en: textOf(error_en), error_ja: textOf(error_ja) })
}

/** Returns the reason of a failed answer in each language. */
export function reasonIn(answer: object): Text {
  const { error, error_en, error_ja }: UnknownRecord = { ...answer }
  const both = textOf(error)
  const en = textOf(error_en) || both
  return { zh: both.replace(` (${en})`, ''), en, ja: textOf(error_ja) || en }
}

/** Returns each text in one language. A text can also be a list, or a function that fills in names. */
export function inLanguage<Texts extends Readonly<Record<string, Text<unknown>>>>(texts: Texts, language: keyof Text) {
  const chosen = Object.entries(texts).map(([name, text]) => [name, text[language]])
  return Object.fromEntries(chosen) as { readonly [Name in keyof Texts]: Texts[Name][keyof Text] }
}

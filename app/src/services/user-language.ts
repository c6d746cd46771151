import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { isConnectionLost, payloadOf } from '../../../shared/results.ts'
import type { Language } from '../config/features.ts'
import { fillIn, i18n, textsIn } from './i18n.ts'

/**
 * Translates a Chinese message into the user's language, since many messages are passed on, returned and stored in
 * Chinese. Their translations are in `i18n/messages.json`, with the Chinese text as the key, or came with the message.
 */
export function inUserLanguage(message: string): string {
  if (!/\p{Script=Han}/u.test(message)) return message
  const text = withoutSecondLanguage(message)
  const byLine = () => text.split('\n').map(line => translationOf(line) ?? line)
  return translationOf(text) ?? byLine().join('\n')
}

/** Translates parts that carry their own translation in brackets, for places that show them in two languages. */
function withoutSecondLanguage(message: string): string {
  return [...knownTranslations].reduce(
    (text, [both, { chinese }]) => (both === chinese ? text : text.replaceAll(both, () => translationOf(both) ?? both)),
    message,
  )
}

/** Joins names with the comma of the user's language. */
export function joinedNames(names: readonly string[]): string {
  return names.join(i18n.getLanguage() === 'en-US' ? ', ' : '、')
}

/** Returns why a request failed, as far as its answer says it. */
export function reasonOf(answer: object): string {
  return textInUserLanguage(answer, 'error') || inUserLanguage('message' in answer ? textOf(answer.message) : '')
}

/**
 * Returns the text of a member such as `suggestion` in the user's language. The backend writes it in Chinese, with
 * translations in `…_en` and `…_ja`.
 */
function textInUserLanguage(answer: object, member: string): string {
  rememberTranslations(answer)
  const texts: UnknownRecord = { ...answer }
  const text = suffixes[i18n.getLanguage()].map(suffix => textOf(texts[member + suffix])).find(Boolean)
  return inUserLanguage(text ?? '')
}

const suffixes: Readonly<Record<Language, readonly string[]>> = {
  'zh-CN': ['', '_en'],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

/**
 * Remembers the translations that came with an answer, so that its Chinese texts can be translated wherever they appear
 * later, such as in an error.
 */
export function rememberTranslations(answer: unknown): void {
  for (const record of [answer, payloadOf(answer)]) {
    for (const [member, english] of Object.entries(isRecord(record) ? record : {})) {
      const name = /(.+)_en$/.exec(member)?.[1]
      if (name && isRecord(record))
        rememberTranslation(textOf(record[name]), textOf(english), textOf(record[`${name}_ja`]))
    }
    if (isRecord(record) && isConnectionLost({ success: false, reason: textOf(record.reason) }))
      rememberLostVtsTexts(record)
  }
}

/** Messages that say that VTube Studio can't be reached, in each language that they came in. */
const lostVtsTexts = new Set<string>()

function rememberLostVtsTexts({ error, error_en, error_ja }: UnknownRecord): void {
  const texts = [textOf(error).replace(` (${error_en})`, ''), textOf(error_en), textOf(error_ja)]
  for (const text of texts) if (text) lostVtsTexts.add(text)
}

/** True when a message to the user says that VTube Studio can't be reached. */
export function saysVtsIsLost(message: string): boolean {
  return [...lostVtsTexts].some(text => message.includes(text))
}

interface LearnedText {
  readonly chinese: string
  readonly english: string
  readonly japanese: string
}

const knownTranslations = new Map<string, LearnedText>()

function rememberTranslation(text: string, english: string, japanese: string): void {
  if (!text || !english || text === english) return
  // Texts with names and paths would let the cache grow without end
  if (knownTranslations.size >= 500) knownTranslations.clear()
  knownTranslations.set(text, { chinese: text.replace(` (${english})`, ''), english, japanese })
}

function translationOf(text: string): string | undefined {
  const known = knownTranslations.get(text)
  if (!known) return translationInTexts(text)
  if (i18n.getLanguage() === 'zh-CN') return known.chinese
  const japanese = i18n.getLanguage() === 'ja-JP' && (known.japanese || translationInTexts(known.chinese))
  return japanese || known.english
}

function translationInTexts(text: string): string | undefined {
  const messages = textsIn('messages')
  if (Object.hasOwn(messages, text)) return textOf(messages[text])
  for (const { pattern, translation } of patternsOf(messages)) {
    const values = pattern.exec(text)?.groups
    if (values) return fillIn(translation, withReasonTranslated(values))
  }
  return undefined
}

/** Translates `reason`, which is another message of the launcher. All other values are names. */
function withReasonTranslated({ reason, ...values }: Record<string, string>): Record<string, string> {
  return reason === undefined ? values : { ...values, reason: inUserLanguage(reason) }
}

interface MessagePattern {
  readonly pattern: RegExp
  readonly translation: string
}

const patterns = new WeakMap<UnknownRecord, readonly MessagePattern[]>()

/**
 * Messages with placeholders, such as `启动失败: {reason}`. Those with more fixed text come first, since they are more
 * specific.
 */
function patternsOf(messages: UnknownRecord): readonly MessagePattern[] {
  const known = patterns.get(messages)
  if (known) return known
  const made = Object.entries(messages)
    .filter(([message]) => message.includes('{'))
    .sort(([one], [other]) => ownLength(other) - ownLength(one))
    .map(([message, translation]) => ({ pattern: patternOf(message), translation: textOf(translation) }))
  patterns.set(messages, made)
  return made
}

function ownLength(message: string): number {
  return message.replace(/\{\w+\}/g, '').length
}

function patternOf(message: string): RegExp {
  const literal = message.replace(/[.*+?^$()|[\]\\]/g, '\\$&')
  return new RegExp(`^${literal.replace(/\{(\w+)\}/g, '(?<$1>.+?)')}$`, 's')
}

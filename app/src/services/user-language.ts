import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { isConnectionLost, payloadOf } from '../../../shared/results.ts'
import type { Language } from '../config/features.ts'
import { fillIn, i18n, textsIn } from './i18n.ts'

/**
 * Many messages are passed on, returned and stored in Chinese, whatever the user's language. Whoever shows one passes it
 * through here. The other languages stand in a `texts.json`, under the Chinese text itself, or came with the message.
 */
export function inUserLanguage(message: string): string {
  if (!/\p{Script=Han}/u.test(message)) return message
  const text = withoutSecondLanguage(message)
  const byLine = () => text.split('\n').map(line => translationOf(line) ?? line)
  return translationOf(text) ?? byLine().join('\n')
}

/** Some texts bring their translation along in brackets, for places that show them to everybody. */
function withoutSecondLanguage(message: string): string {
  return [...learned].reduce(
    (text, [both, { chinese }]) => (both === chinese ? text : text.replaceAll(both, () => translationOf(both) ?? both)),
    message,
  )
}

/** Why something failed, as far as the answer says it. */
export function reasonOf(answer: object): string {
  const message = 'message' in answer ? textOf(answer.message) : ''
  // `apiService` gives a failure without any text the message "error"
  return inMember(answer, 'error') || inUserLanguage(message === 'error' ? '' : message)
}

/** What a member such as `suggestion` says. The backend writes Chinese, and other languages beside it. */
function inMember(answer: object, member: string): string {
  learnTexts(answer)
  const texts: UnknownRecord = { ...answer }
  const text = endings[i18n.getLanguage()].map(ending => textOf(texts[member + ending])).find(Boolean)
  return inUserLanguage(text ?? '')
}

const endings: Readonly<Record<Language, readonly string[]>> = {
  'zh-CN': ['', '_en'],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

/** What came with its other languages once is known wherever the Chinese text turns up later, such as in an error. */
export function learnTexts(answer: unknown): void {
  for (const record of [answer, payloadOf(answer)]) {
    for (const [member, english] of Object.entries(isRecord(record) ? record : {})) {
      const name = /(.+)_en$/.exec(member)?.[1]
      if (name && isRecord(record)) learnText(textOf(record[name]), textOf(english), textOf(record[`${name}_ja`]))
    }
    if (isRecord(record) && isConnectionLost({ success: false, reason: textOf(record.reason) })) learnLoss(record)
  }
}

/** Words for a lost VTube Studio, in each language that they came in. */
const losses = new Set<string>()

function learnLoss({ error, error_en, error_ja }: UnknownRecord): void {
  const texts = [textOf(error).replace(` (${error_en})`, ''), textOf(error_en), textOf(error_ja)]
  for (const text of texts) if (text) losses.add(text)
}

/** Whether a message, as the user reads it, passes on that VTube Studio cannot be reached. */
export function tellsOfLostVts(message: string): boolean {
  return [...losses].some(text => message.includes(text))
}

interface LearnedText {
  readonly chinese: string
  readonly english: string
  readonly japanese: string
}

const learned = new Map<string, LearnedText>()

function learnText(text: string, english: string, japanese: string): void {
  if (!text || !english || text === english) return
  // Names and paths make ever new ones
  if (learned.size >= 500) learned.clear()
  learned.set(text, { chinese: text.replace(` (${english})`, ''), english, japanese })
}

function translationOf(text: string): string | undefined {
  const known = learned.get(text)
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

/** Names are the user's own, but a reason is another message of ours. */
function withReasonTranslated({ reason, ...values }: Record<string, string>): Record<string, string> {
  return reason === undefined ? values : { ...values, reason: inUserLanguage(reason) }
}

interface MessagePattern {
  readonly pattern: RegExp
  readonly translation: string
}

const patterns = new WeakMap<UnknownRecord, readonly MessagePattern[]>()

/** Messages with placeholders, such as `启动失败: {reason}`. Those with more text of their own are tried first. */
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

import { textOf, type UnknownRecord } from '../../../shared/records.ts'
import { replaceBoth } from '../../../shared/text.ts'
import { fillIn, i18n, textsIn } from './i18n.ts'

/**
 * Many messages are passed on, returned and stored in Chinese, whatever the user's language. Whoever shows one passes it
 * through here. The other languages stand in a `texts.json`, under the Chinese text itself.
 */
export function inUserLanguage(message: string): string {
  const text = replaceBoth(message, ({ zh, en }) => translationOf(zh) ?? (i18n.getLanguage() === 'zh-CN' ? zh : en))
  if (!/\p{Script=Han}/u.test(text)) return text
  return (
    translationOf(text) ??
    text
      .split('\n')
      .map(line => translationOf(line) ?? line)
      .join('\n')
  )
}

/** Why something failed, as far as the answer says it. Answers have other languages beside the Chinese text. */
export function reasonOf(answer: object): string {
  return textBeside(answer, 'error') || messageOf(answer)
}

/** The text of a member such as `error` or `suggestion` in the user's language, or in the next best one. */
export function textBeside(answer: object, member: string): string {
  const texts: UnknownRecord = { ...answer }
  const text = endingsByLanguage[i18n.getLanguage()].map(ending => textOf(texts[member + ending])).find(Boolean)
  return inUserLanguage(text ?? '')
}

const endingsByLanguage = {
  'zh-CN': ['', '_en'],
  'en-US': ['_en', ''],
  'ja-JP': ['_ja', '_en', ''],
}

/** `apiService` gives a failure without any text the message "error". */
function messageOf(answer: object): string {
  const message = 'message' in answer ? textOf(answer.message) : ''
  return message === 'error' ? '' : inUserLanguage(message)
}

function translationOf(text: string): string | undefined {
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

import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Language } from '../config/features.ts'
import { fillIn, i18n, textAt, textsOf } from './i18n.ts'
import { chineseOf, inUserLanguage, ownLength, patternOf } from './user-language.ts'

/**
 * What the user has read in another language, in the one that he has chosen since. Names in it stay, and so does what the
 * launcher has no text for.
 */
export function retold(text: string, before: Language): string {
  if (before === i18n.getLanguage()) return text
  const inOnePiece = (part: string) => translationOf(part, before)
  const inParts = (line: string) => line.replace(/[^:：\s][^:：]*/g, part => inOnePiece(part) ?? inUserLanguage(part))
  return inOnePiece(text) ?? text.replace(/.+/g, line => inOnePiece(line) ?? inParts(line))
}

function translationOf(text: string, before: Language): string | undefined {
  for (const { pattern, path } of shownTexts(textsOf(before))) {
    const found = pattern.exec(text)
    const translation = found && translationAt(path)
    if (translation) return fillIn(translation, withReasonRetold(found.groups, before))
  }
  const chinese = chineseOf(text)
  return chinese && inUserLanguage(chinese)
}

/** Messages that the program passes on have their Chinese text for a key. */
function translationAt(path: readonly string[]): string {
  return textOf(textAt(path)) || (path[0] === 'messages' ? (path[1] ?? '') : '')
}

function withReasonRetold(values: Record<string, string> = {}, before: Language): Record<string, string> {
  return values.reason ? { ...values, reason: retold(values.reason, before) } : values
}

interface ShownText {
  readonly pattern: RegExp
  readonly path: readonly string[]
}

const known = new WeakMap<UnknownRecord, readonly ShownText[]>()

/** Those with more text of their own are tried first. */
function shownTexts(table: UnknownRecord): readonly ShownText[] {
  const shown =
    known.get(table) ??
    textsBelow(table)
      .sort(([one], [other]) => ownLength(other) - ownLength(one))
      .map(([text, path]) => ({ pattern: patternOf(text), path }))
  known.set(table, shown)
  return shown
}

function textsBelow(group: UnknownRecord, path: readonly string[] = []): [text: string, path: readonly string[]][] {
  return Object.entries(group).flatMap(([name, entry]) => {
    if (isRecord(entry)) return textsBelow(entry, [...path, name])
    return [[textOf(entry), [...path, name]]]
  })
}

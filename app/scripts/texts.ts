import { globSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'

export const languages = ['zh-CN', 'en-US', 'ja-JP'] as const
type Language = (typeof languages)[number]

export interface Texts {
  /** The texts of each language, grouped by the parts of their keys. */
  readonly tables: Readonly<Record<Language, UnknownRecord>>
  /** Descriptions of mistakes in the files. */
  readonly mistakes: readonly string[]
}

export interface TextFile {
  readonly name: string
  readonly content: string
}

interface Entry {
  readonly file: string
  readonly key: string
  readonly texts: Readonly<Partial<Record<Language, string>>>
  readonly needed: readonly Language[]
}

/** Collects the page's texts from the `texts.json` files and the folder `i18n`. */
export async function collectTexts(pageSource: string): Promise<Texts> {
  const names = globSync(['**/texts.json', 'i18n/*.json'], { cwd: pageSource })
  const read = async (name: string) => ({ name, content: await readFile(path.join(pageSource, name), 'utf8') })
  return joinTexts(await Promise.all(names.sort().map(read)))
}

/** Merges the text files. Reports and skips a faulty text, and keeps the others. */
export function joinTexts(files: readonly TextFile[]): Texts {
  const mistakes: string[] = []
  const tables: Record<Language, UnknownRecord> = { 'zh-CN': {}, 'en-US': {}, 'ja-JP': {} }
  const filesByKey = new Map<string, string>()
  for (const entry of files.flatMap(file => entriesOf(file, mistakes))) {
    const { file, key, texts } = entry
    const other = filesByKey.get(key)
    filesByKey.set(key, file)
    if (other) mistakes.push(`${file}: "${key}" stands in ${other} too`)
    mistakes.push(...mistakesIn(entry))
    for (const language of languages) {
      const text = texts[language]
      if (text && !addText(tables[language], pathOf(key), text))
        mistakes.push(`${file}: "${key}" is a text and a group`)
    }
  }
  return { tables, mistakes }
}

function entriesOf({ name, content }: TextFile, mistakes: string[]): Entry[] {
  try {
    return Object.entries(JSON.parse(content)).map(([key, value]) => entryOf(name, key, value))
  } catch (error) {
    mistakes.push(`${name}: ${error}`)
    return []
  }
}

/**
 * Reads one entry of a text file: an object with a text for each language, or a plain text that only the Chinese
 * edition has. A Chinese message is its own key and needs only the other languages.
 */
function entryOf(file: string, key: string, value: unknown): Entry {
  if (typeof value === 'string') return { file, key, texts: { 'zh-CN': value }, needed: ['zh-CN'] }
  const given = isRecord(value) ? value : {}
  const texts = Object.fromEntries(
    languages.flatMap(code => (typeof given[code] === 'string' ? [[code, given[code]]] : [])),
  )
  return { file, key, texts, needed: isMessage(key) ? ['en-US', 'ja-JP'] : languages }
}

function mistakesIn({ file, key, texts, needed }: Entry): string[] {
  return [
    ...needed.filter(language => !texts[language]).map(language => `${file}: "${key}" lacks ${language}`),
    ...(havePlaceholdersOf(key, Object.values(texts))
      ? []
      : [`${file}: "${key}" has different placeholders in its languages`]),
  ]
}

/** True when all languages have the same placeholders. Translations of a Chinese message may omit some. */
function havePlaceholdersOf(key: string, texts: readonly string[]): boolean {
  const [first = new Set(), ...others] = texts.map(placeholdersIn)
  if (isMessage(key)) return [first, ...others].every(placeholders => placeholders.isSubsetOf(placeholdersIn(key)))
  return others.every(placeholders => placeholders.symmetricDifference(first).size === 0)
}

function placeholdersIn(text: string): Set<string> {
  return new Set([...text.matchAll(/\{(\w+)(?:\|[^{}|]*\|[^{}|]*)?\}/g)].map(([, name = '']) => name))
}

function isMessage(key: string): boolean {
  return /\p{Script=Han}/u.test(key)
}

function pathOf(key: string): readonly string[] {
  return isMessage(key) ? ['messages', key] : key.split('.')
}

/** Adds a text to the table. False when its key is already the name of a group, or the other way round. */
function addText(table: UnknownRecord, [first = '', ...rest]: readonly string[], text: string): boolean {
  if (rest.length === 0) {
    if (isRecord(table[first])) return false
    table[first] = text
    return true
  }
  table[first] ??= {}
  const group = table[first]
  return isRecord(group) && addText(group, rest, text)
}

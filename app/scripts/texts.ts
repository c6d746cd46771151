import { globSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'

export const languages = ['zh-CN', 'en-US', 'ja-JP'] as const
type Language = (typeof languages)[number]

export interface Texts {
  /** What the page reads for each language: texts in groups, as their keys say. */
  readonly tables: Readonly<Record<Language, UnknownRecord>>
  /** What is wrong with the files, in words. */
  readonly faults: readonly string[]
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

/** All texts of the page: those of one page stand in its folder, shared ones in `i18n`. */
export async function collectTexts(pageSource: string): Promise<Texts> {
  const names = globSync(['**/texts.json', 'i18n/*.json'], { cwd: pageSource })
  const read = async (name: string) => ({ name, content: await readFile(path.join(pageSource, name), 'utf8') })
  return joinTexts(await Promise.all(names.sort().map(read)))
}

/** A faulty text is told and left out; the others can be used all the same. */
export function joinTexts(files: readonly TextFile[]): Texts {
  const faults: string[] = []
  const tables: Record<Language, UnknownRecord> = { 'zh-CN': {}, 'en-US': {}, 'ja-JP': {} }
  const places = new Map<string, string>()
  for (const entry of files.flatMap(file => entriesOf(file, faults))) {
    const { file, key, texts } = entry
    const other = places.get(key)
    places.set(key, file)
    if (other) faults.push(`${file}: "${key}" stands in ${other} too`)
    faults.push(...faultsOf(entry))
    for (const language of languages) {
      const text = texts[language]
      if (text && !put(tables[language], pathOf(key), text)) faults.push(`${file}: "${key}" is a text and a group`)
    }
  }
  return { tables, faults }
}

function entriesOf({ name, content }: TextFile, faults: string[]): Entry[] {
  try {
    return Object.entries(JSON.parse(content)).map(([key, value]) => entryOf(name, key, value))
  } catch (error) {
    faults.push(`${name}: ${error}`)
    return []
  }
}

/**
 * A text stands under its key, in each language. A plain text instead belongs to the Chinese edition alone. A message
 * that the program passes on in Chinese is its own key, and needs only the other languages.
 */
function entryOf(file: string, key: string, value: unknown): Entry {
  if (typeof value === 'string') return { file, key, texts: { 'zh-CN': value }, needed: ['zh-CN'] }
  const given = isRecord(value) ? value : {}
  const texts = Object.fromEntries(
    languages.flatMap(code => (typeof given[code] === 'string' ? [[code, given[code]]] : [])),
  )
  return { file, key, texts, needed: isMessage(key) ? ['en-US', 'ja-JP'] : languages }
}

function faultsOf({ file, key, texts, needed }: Entry): string[] {
  return [
    ...needed.filter(language => !texts[language]).map(language => `${file}: "${key}" lacks ${language}`),
    ...(havePlacesFor(key, Object.values(texts))
      ? []
      : [`${file}: "${key}" has different placeholders in its languages`]),
  ]
}

/** A translated message may leave out what its language does not need. */
function havePlacesFor(key: string, texts: readonly string[]): boolean {
  const [first = new Set(), ...others] = texts.map(placeholdersIn)
  if (isMessage(key)) return [first, ...others].every(places => places.isSubsetOf(placeholdersIn(key)))
  return others.every(places => places.symmetricDifference(first).size === 0)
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

/** False when a text stands where a group is needed, or the other way round. */
function put(table: UnknownRecord, [first = '', ...rest]: readonly string[], text: string): boolean {
  if (rest.length === 0) {
    if (isRecord(table[first])) return false
    table[first] = text
    return true
  }
  table[first] ??= {}
  const group = table[first]
  return isRecord(group) && put(group, rest, text)
}

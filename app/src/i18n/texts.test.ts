import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { isRecord } from '../../../shared/records.ts'

const languages = ['zh-CN', 'en-US', 'ja-JP']
const page = path.join(import.meta.dirname, '..')
const tables = new Map(languages.map(language => [language, textsOf(language)]))
const allKeys = new Set([...tables.values()].flatMap(table => [...table.keys()]))
const groups = [...new Set([...allKeys].map(key => key.split('.')[0]))].join('|')

const sources = globSync(['**/*.ts', 'index.html'], { cwd: page, exclude: ['**/*.test.ts'] }).map(name => ({
  name,
  text: readFileSync(path.join(page, name), 'utf8'),
}))

test('every text exists in all languages', () => {
  expect([...allKeys].flatMap(missingIn)).toEqual([])
})

test('a text has the same placeholders in all languages', () => {
  const placeholders = (language: string, key: string) =>
    [
      ...new Set(
        tables
          .get(language)
          ?.get(key)
          ?.match(/\{\w+\}/g),
      ),
    ]
      .sort()
      .join(' ')
  const different = [...allKeys].filter(key => new Set(languages.map(code => placeholders(code, key))).size > 1)
  expect(different).toEqual([])
})

test('every text in use exists', () => {
  const uses = [
    // i18n.t('group.key') and data-i18n="group.key"
    /(?:\btr?\(\s*|data-i18n(?:-\w+)?=)(['"`])([a-z]\w*(?:\.\w+)+)\1/g,
    // the same keys in tables: any quoted text that begins with a group of ours and is no file name
    new RegExp(`(['"\`])((?:${groups})(?:\\.\\w+)+)(?<!\\.(?:ts|js|json|css|html|png|svg|zip|exe|log))\\1`, 'g'),
  ]
  const used = sources.flatMap(({ name, text }) =>
    uses.flatMap(use => [...text.matchAll(use)].map(([, , key = '']) => ({ name, key }))),
  )
  const missing = used.flatMap(({ name, key }) => (allKeys.has(key) ? [] : [`${key} (${name})`]))
  expect([...new Set(missing)]).toEqual([])
})

test('keys are written out, in a table where they are chosen at run time', () => {
  const built = /\btr?\(\s*(?:`[^`]*\$\{|['"][\w.]+['"]\s*\+)[^\n]*/g
  expect(sources.flatMap(({ name, text }) => (text.match(built) ?? []).map(use => `${name}: ${use}`))).toEqual([])
})

function missingIn(key: string): string[] {
  return languages.filter(language => !tables.get(language)?.has(key)).map(language => `${key} (${language})`)
}

/** All texts of one language by their whole key. */
function textsOf(language: string): Map<string, string> {
  const texts = new Map<string, string>()
  const add = (key: string, value: unknown): void => {
    if (isRecord(value)) for (const [part, inner] of Object.entries(value)) add(`${key}.${part}`, inner)
    else if (typeof value === 'string' && value) texts.set(key, value)
    else throw new Error(`${language}: ${key} is no text`)
  }
  for (const file of globSync(`${language}/*.json`, { cwd: import.meta.dirname })) {
    add(path.basename(file, '.json'), JSON.parse(readFileSync(path.join(import.meta.dirname, file), 'utf8')))
  }
  return texts
}

/*
 * Checks the program's text tables against the code that uses them. The tables are collected and
 * the sources read once, while the module loads, and the tests share the results. The Chinese
 * table supplies the known keys, and these supply the group names by which the search recognises a
 * key in the code.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { collectTexts } from '../../scripts/texts.ts'

const page = path.join(import.meta.dirname, '..')
const { tables, mistakes: faults } = await collectTexts(page)
const keys = new Set(keysIn(tables['zh-CN']))
/**
 * The key error.pageFailed belongs to the group error. The joined names become alternatives in a
 * regular expression below.
 */
const groups = [...new Set([...keys].map(key => key.split('.')[0]))].join('|')

const sources = globSync(['**/*.ts', 'index.html'], { cwd: page, exclude: ['**/*.test.ts'] }).map(name => ({
  name,
  text: readFileSync(path.join(page, name), 'utf8'),
}))

test('every text stands once, in all languages, with the same placeholders', () => {
  expect(faults).toEqual([])
})

test('every text in use exists', () => {
  // In both patterns the quote is the first capture group and the key the second. The mapping
  // below relies on that order.
  const uses = [
    // i18n.t('group.key') and data-i18n="group.key"
    /(?:\btr?\(\s*|data-i18n(?:-\w+)?=)(['"`])([a-z]\w*(?:\.\w+)+)\1/g,
    // Keys in tables: any quoted text that begins with the name of a text group and is no file name
    new RegExp(`(['"\`])((?:${groups})(?:\\.\\w+)+)(?<!\\.(?:ts|js|json|css|html|png|svg|zip|exe|log))\\1`, 'g'),
  ]
  const inPage = sources.flatMap(({ name, text }) =>
    uses.flatMap(use => [...text.matchAll(use)].map(([, , key = '']) => ({ name, key }))),
  )
  const used = [...inPage, ...sentByBackend()]
  const missing = used.flatMap(({ name, key }) => (keys.has(key) ? [] : [`${key} (${name})`]))
  expect([...new Set(missing)]).toEqual([])
})

test('the texts of pages have keys: Chinese messages of others stand in messages.json alone', () => {
  const chinese = globSync('**/texts.json', { cwd: page }).flatMap(name => {
    const names = Object.keys(JSON.parse(readFileSync(path.join(page, name), 'utf8')))
    return names.filter(key => /\p{Script=Han}/u.test(key)).map(key => `${name}: ${key}`)
  })
  expect(chinese).toEqual([])
})

test('keys are written out, in a table where they are chosen at run time', () => {
  // Finds a template with a placeholder, or a string joined with a plus sign. Such a key is
  // complete only at run time, so the search for keys in use could not check it.
  const built = /\btr?\(\s*(?:`[^`]*\$\{|['"][\w.]+['"]\s*\+)[^\n]*/g
  expect(sources.flatMap(({ name, text }) => (text.match(built) ?? []).map(use => `${name}: ${use}`))).toEqual([])
})

/** Keys of the steps that the backend reports. */
function sentByBackend() {
  const backend = path.join(import.meta.dirname, '../../../backend')
  return globSync('**/*.ts', { cwd: backend, exclude: ['**/*.test.ts'] }).flatMap(name => {
    const text = readFileSync(path.join(backend, name), 'utf8')
    return [...text.matchAll(/\bkey: '([\w.]+)',\s+message:/g)].map(([, key = '']) => ({ name, key }))
  })
}

function keysIn(texts: UnknownRecord, group = ''): string[] {
  // Nested names are joined with dots: { error: { pageFailed: '…' } } gives error.pageFailed.
  return Object.entries(texts).flatMap(([name, value]) =>
    isRecord(value) ? keysIn(value, `${group}${name}.`) : `${group}${name}`,
  )
}

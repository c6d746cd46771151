/*
 * Scans the program's source text for Chinese messages that users of other languages would see
 * untranslated. The first test puts every message it finds through the real translation with the
 * English texts loaded; the second lets the page's own show, open and update calls hold no Chinese
 * at all. Sources that match onlyInChineseEdition are left out of both.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { translateProgressMessage } from '../utils/progress-texts.ts'
import { useTexts } from './use-texts.ts'

const root = path.join(import.meta.dirname, '../../..')
const onlyInChineseEdition =
  /\/(account|artwork|douyin|filing|free-models|letters|shop)\b|backend\/services|letter|auth|validators|\.test\./

/**
 * Finds Chinese messages where they are shown or returned. Those with an `…_en` member or the `key` of a text beside
 * them bring their own translations.
 */
const messages =
  /(?<!\bkey: '[\w.]+',\s+)(?:\b(?:(?:show|while)[A-Z]\w+|updateProgress|tell)\(|\b(?:message|error|reason|suggestion|busyText|busyMessage)(?:: | = ))(?:[\w.()]+ \|\| )?(['"`])((?:(?!\1)[^\n])*\p{Script=Han}(?:(?!\1)[^\n])*)\1(?![^\n]*\n?[^\n]*_en)/gu

test('every Chinese message has its other languages in messages.json', async () => {
  await useTexts('en-US')
  const sources = globSync(['app/{src,lib,ipc}/**/*.ts', 'backend/**/*.ts'], { cwd: root })
  // A message that still holds a Chinese character after translation is left over. The text comes
  // from source code, so each placeholder first becomes x and each written line break a real one,
  // to resemble the message at run time.
  const left = sources
    .filter(name => !onlyInChineseEdition.test(`/${name}`))
    .flatMap(name =>
      [...readFileSync(path.join(root, name), 'utf8').matchAll(messages)].map(([, , text = '']) => ({ name, text })),
    )
    .filter(({ text }) =>
      /\p{Script=Han}/u.test(translateProgressMessage(text.replace(/\$\{[^}]*\}/g, 'x').replaceAll('\\n', '\n'))),
    )
  expect(left.map(({ name, text }) => `${text} (${name})`)).toEqual([])
})

test('what the page itself tells its user has a key', () => {
  const told = /\b(?:show|open|update)[A-Z]\w*\([^\n]*\p{Script=Han}[^\n]*/gu
  const sources = globSync('app/src/**/*.ts', { cwd: root }).filter(name => !onlyInChineseEdition.test(`/${name}`))
  const left = sources.flatMap(name => readFileSync(path.join(root, name), 'utf8').match(told) ?? [])
  expect(left).toEqual([])
})

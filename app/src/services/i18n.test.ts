/*
 * Runs the page's texts with a fake `fetch`, fake settings and a bare event target as the window.
 * Before each test, the hook replaces `fetch` and `window` and empties `events`. `start` then sets
 * `storage` and the edition, imports a new copy of the module and waits for its first table, so a
 * test must call it before it looks at `storage`.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Edition } from '../config/features.ts'
import { type FakeStorage, useFakeStorage } from './fake-storage.ts'

/**
 * The names match the addresses that `readTable` fetches. One test takes an entry out for a while,
 * which works because the fake `fetch` looks here on each request.
 */
const files: Record<string, unknown> = {
  'i18n/zh-CN.json': { app: { title: '启动器' } },
  'i18n/en-US.json': {
    app: { title: 'Launcher' },
    models: { found: '{count} of {count}, {rest}', kept: '{count} {count|model is|models are} kept' },
  },
  'i18n/ja-JP.json': { app: { title: 'ランチャー' } },
}
let storage: FakeStorage
let events: string[]

/** Starts the page's texts in this edition, with this language in the user's settings. */
async function start(edition: Edition, language: string | null = null) {
  storage = useFakeStorage({ file: { vessarine_config: { language } } })
  vi.stubGlobal('BUILD_EDITION', edition)
  // Gives each start its own current language, loaded tables and choices. Otherwise a table cached
  // by an earlier test could hide a failed fetch.
  vi.resetModules()
  const { i18n } = await import('./i18n.ts')
  await i18n.init()
  return i18n
}

beforeEach(() => {
  vi.stubGlobal('fetch', async (file: string) =>
    file in files ? Response.json(files[file]) : new Response('', { status: 404 }),
  )
  events = []
  const page = new EventTarget()
  page.addEventListener('languageChanged', event => events.push((event as CustomEvent).detail.lang))
  vi.stubGlobal('window', page)
})

afterEach(() => {
  vi.unstubAllGlobals()
})

// The cn edition ignores the stored language, and `ko-KR`, which isn't supported, gives way to the
// default. Starting leaves the stored value as it was.
test.each<[Edition, string | null, string]>([
  ['cn', 'en-US', 'zh-CN'],
  ['global', null, 'en-US'],
  ['global', 'ja-JP', 'ja-JP'],
  ['global', 'ko-KR', 'en-US'],
])('the %s edition with the stored language %s starts in %s', async (edition, stored, language) => {
  const i18n = await start(edition, stored)
  expect(i18n.getLanguage()).toBe(language)
  expect(storage.file.vessarine_config).toMatchObject({ language: stored })
})

describe('i18n.t', () => {
  // `constructor` must count as missing although objects inherit it. `$&` must appear literally,
  // though it has a meaning in replacement strings. Values aren't searched again: a count of
  // `{rest}` stays, while the text's own `{rest}` becomes `none`.
  test.each<[string, string, string | Record<string, string | number> | undefined]>([
    ['Launcher', 'app.title', 'fallback'],
    ['fallback', 'app.missing', 'fallback'],
    ['app.missing', 'app.missing', undefined],
    ['app.title.more', 'app.title.more', undefined],
    ['constructor', 'constructor', undefined],
    ['fallback', 'app', 'fallback'],
    ['3 of 3, {rest}', 'models.found', { count: 3, other: 1 }],
    ['$& of $&, {rest}', 'models.found', { count: '$&' }],
    ['1 model is kept', 'models.kept', { count: 1 }],
    ['0 models are kept', 'models.kept', { count: '0' }],
    ['{rest} of {rest}, none', 'models.found', { count: '{rest}', rest: 'none' }],
  ])('returns "%s" for the key %s', async (text, key, params) => {
    expect((await start('global')).t(key, params)).toBe(text)
  })

  test('reports a missing key, but not a group', async () => {
    const warn = vi.spyOn(console, 'warn')
    const i18n = await start('global')
    // A group is found as a record, so `t` returns the fallback without a warning.
    i18n.t('app')
    expect(warn).not.toHaveBeenCalled()
    i18n.t('app.missing')
    expect(warn).toHaveBeenCalledWith('[i18n] Missing translation:', 'app.missing')
  })
})

describe('switching the language', () => {
  test('shows, stores and announces the language, the current one too', async () => {
    const i18n = await start('global')
    expect(await i18n.setLanguage('ja-JP')).toBe(true)
    expect(await i18n.setLanguage('ja-JP')).toBe(true)
    expect(i18n.t('app.title')).toBe('ランチャー')
    expect(storage.file.vessarine_config).toMatchObject({ language: 'ja-JP' })
    expect(events).toEqual(['ja-JP', 'ja-JP'])
  })

  test('uses the last choice, however long the files take', async () => {
    const i18n = await start('global')
    const file = Promise.withResolvers<Response>()
    // Keeps the hook's fake, to which the new one passes requests for other files.
    const read = fetch
    vi.stubGlobal('fetch', (name: string) => (name.includes('ja-JP') ? file.promise : read(name)))
    const first = i18n.setLanguage('ja-JP')
    await i18n.setLanguage('zh-CN')
    // The Japanese file arrives after the switch to Chinese is complete. Its choice is no longer
    // current, so it changes neither the texts nor the events.
    file.resolve(Response.json(files['i18n/ja-JP.json']))
    await first
    expect([i18n.getLanguage(), i18n.t('app.title'), events]).toEqual(['zh-CN', '启动器', ['zh-CN']])
  })

  test('ignores an unknown language', async () => {
    const i18n = await start('global')
    expect(await i18n.setLanguage('ko-KR')).toBe(false)
    expect([i18n.getLanguage(), events]).toEqual(['en-US', []])
  })

  test('shows Chinese texts until the missing file of a language is there', async () => {
    const i18n = await start('global')
    const file = files['i18n/ja-JP.json']
    delete files['i18n/ja-JP.json']
    // The Chinese table fills in but isn't cached under `ja-JP`, so the second switch fetches the
    // file again.
    await i18n.setLanguage('ja-JP')
    expect([i18n.getLanguage(), i18n.t('app.title')]).toEqual(['ja-JP', '启动器'])
    files['i18n/ja-JP.json'] = file
    await i18n.setLanguage('ja-JP')
    expect(i18n.t('app.title')).toBe('ランチャー')
  })
})

test('elements with data-i18n and the title of the window get their texts', async () => {
  const i18n = await start('global')
  const elements: Record<string, Record<string, unknown>> = {
    '[data-i18n]': { dataset: { i18n: 'app.title' } },
    '[data-i18n-placeholder]': { dataset: { i18nPlaceholder: 'app.title' } },
    '[data-i18n-title]': { dataset: { i18nTitle: 'app.missing' } },
  }
  // Each selector yields one plain object, which is enough because the code only reads `dataset`
  // and sets a property.
  const page = { title: '', querySelectorAll: (marked: string) => [elements[marked]] }
  vi.stubGlobal('document', page)
  i18n.updatePageTexts()
  expect(page.title).toBe('Launcher')
  expect(elements).toMatchObject({
    '[data-i18n]': { textContent: 'Launcher' },
    '[data-i18n-placeholder]': { placeholder: 'Launcher' },
    '[data-i18n-title]': { title: 'app.missing' },
  })
})

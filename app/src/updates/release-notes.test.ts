/*
 * Checks how release notes and assets become an ordered list of installer addresses, how versions
 * are compared, and how the time of saved settings is worded. The functions are called directly
 * with small inputs, so no service has to be faked. The order of the addresses matters in the
 * comparisons, because it is the order in which they are tried.
 */
import { expect, test } from 'vitest'
import { compareVersions } from '../../../shared/versions.ts'
import { addressesInNotes, installerAddresses } from './release-notes.ts'
import { formatRuntimeFallbackSaveTime } from './save-time.ts'

/**
 * The first address contains a space: items of a V3 list are split at commas and may keep it,
 * while a single address ends at the first white space.
 */
const [a, b, c] = ['https://a.example/安装 1.exe', 'http://b.example/b.exe', 'https://c.example/c.exe']

test.each([
  ['several in brackets, with a wide comma', `DOWNLOAD_URL_V3=【${a}，${b}】`, [a, b]],
  ['another way to write the key, and a value on the next line', `download_url_v3 :\n\n  ${a}, ftp://x, ${b}`, [a, b]],
  ['the single one after the several, once', `DOWNLOAD_URL_V3=${a},${b}\nDOWNLOAD_URL_V2=${b}`, [a, b]],
  ['V2 before the oldest form', `DOWNLOAD_URL=${b}\nDOWNLOAD_URL_V2:${c} (mirror)`, [c]],
  ['a space before the sign of a single one', `DOWNLOAD_URL_V2 = ${b}`, []],
  ['no key', 'Fixes', []],
])('addresses of installers are found in release notes with %s', (_case, notes, addresses) => {
  expect(addressesInNotes(notes)).toEqual(addresses)
})

test('the global edition prefers the first installer of the release, the Chinese one knows only the notes', () => {
  const assets = [
    { name: 'notes.txt', browser_download_url: 'https://x' },
    { name: 'broken.exe' },
    { name: 'Setup.EXE', browser_download_url: c },
    { name: 'other.exe', browser_download_url: a },
  ]
  const release = { assets, body: `DOWNLOAD_URL_V3=${b},${c}` }
  // `c` comes from Setup.EXE, since names are compared in lower case and broken.exe has no
  // address. Its repetition in the notes is dropped, and `a` is missing because only the first
  // usable installer counts.
  expect(installerAddresses(release, 'global')).toEqual([c, b])
  expect(installerAddresses(release, 'cn')).toEqual([b, c])
})

test.each([
  ['2.0.61', '2.0.7', 1],
  ['2.1', '2.1.0', 0],
  ['2.0.61-beta', '2.0.61', 0],
  ['V3.0', '2.9', -1],
  ['', '0.0.0', 0],
] as const)('comparing version %s with %s', (one, other, verdict) => {
  expect(compareVersions(one, other)).toBe(verdict)
  // `toBe` tells 0 from -0, so a verdict of 0 must not be negated.
  expect(compareVersions(other, one)).toBe(verdict === 0 ? 0 : -verdict)
})

test.each([
  [
    'one moment',
    { oldestSavedAt: '2025-05-14T20:42:00', newestSavedAt: '2025-05-14T20:42:30' },
    /^\S+ 14, 2025, 8:42\sPM$/,
  ],
  ['a span', { oldestSavedAt: '2025-05-12T21:05:00', newestSavedAt: '2025-05-14T20:42:00' }, /9:05\sPM – .*8:42\sPM$/],
  ['nothing that can be read', { oldestSavedAt: 'soon', savedAt: '2025-05-12' }, /^$/],
])('the message about older settings says when they were saved: %s', (_case, cache, text) => {
  // Times less than a minute apart give one moment, the newest. `\s` also accepts the narrow space
  // that some language data puts before PM.
  expect(formatRuntimeFallbackSaveTime(cache, 'en-US')).toMatch(text)
})

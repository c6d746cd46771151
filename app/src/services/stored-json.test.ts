import { expect, test } from 'vitest'
import { type FakeStorage, useFakeStorage } from './fake-storage.ts'
import { settingsAtStart } from './settings-file.ts'
import { deleteStaleCopies, readStored, removeStored, writeStored } from './stored-json.ts'

/** Starts the page again, perhaps in another browser. */
function begin({ file }: FakeStorage): void {
  settingsAtStart.clear()
  for (const [key, value] of Object.entries(file)) settingsAtStart.set(key, value)
  deleteStaleCopies()
}

const keys = { preset: { code: 'KeyA' } }

test.each([
  ['another browser, which has nothing', {}],
  ['one that has shown the page before', { vessarine_theme: 'light', shortcuts: '{}' }],
])('the settings of the user are there in %s', (_browser, local) => {
  const storage = useFakeStorage({ local })
  writeStored('shortcuts', keys)
  writeStored('vessarine_theme', 'dark')
  expect(storage.file).toMatchObject({ shortcuts: keys, vessarine_theme: 'dark' })

  storage.local = local
  begin(storage)
  expect(readStored('shortcuts')).toEqual(keys)
  expect(readStored('vessarine_theme')).toBe('dark')
  expect(storage.local, 'for the next first paint').toMatchObject({ vessarine_theme: 'dark' })
})

test('a browser that was killed lacks the last changes, also those that are looked for much later', () => {
  const storage = useFakeStorage()
  begin(storage)
  writeStored('filings', ['first'])
  const onDisk = { ...storage.local }
  writeStored('filings', ['first', 'second'])
  storage.local = onDisk
  begin(storage)
  begin(storage)
  expect(readStored('filings')).toEqual(['first', 'second'])
})

test('a settings file that is put back, or comes from another computer, wins over the copies of the browser', () => {
  const storage = useFakeStorage()
  begin(storage)
  writeStored('shortcuts', keys)
  const backup = storage.file
  writeStored('shortcuts', {})
  writeStored('vessarine_theme', 'light')
  storage.file = backup
  begin(storage)
  expect([readStored('shortcuts'), storage.file.shortcuts]).toEqual([keys, keys])
  expect(readStored('vessarine_theme'), 'never set in that file').toBe('light')
})

test('values are stored in the settings file even if local storage is full', () => {
  const storage = useFakeStorage({ file: { shortcuts: keys }, local: { shortcuts: '{}' }, localFull: true })
  begin(storage)
  expect(readStored('shortcuts')).toEqual(keys)
  writeStored('shortcuts', { ...keys, other: 1 })
  expect([readStored('shortcuts'), storage.file.shortcuts]).toEqual(Array(2).fill({ ...keys, other: 1 }))
})

test('settings that an earlier version has changed in the browser meanwhile are the newest', () => {
  const storage = useFakeStorage({ file: { shortcuts: keys } })
  begin(storage)
  storage.local.shortcuts = '{"preset":{"code":"KeyB"}}'
  begin(storage)
  expect([readStored('shortcuts'), storage.file.shortcuts]).toEqual(Array(2).fill({ preset: { code: 'KeyB' } }))
})

test('a removed setting stays removed, in every browser', () => {
  const storage = useFakeStorage({ file: { calibration: 1 }, local: { calibration: '1' } })
  begin(storage)
  const [local, other] = [storage.local, { calibration: '1' }]
  removeStored('calibration')
  expect(readStored('calibration')).toBeNull()
  for (storage.local of [local, other]) {
    begin(storage)
    expect(readStored('calibration')).toBeNull()
  }
})

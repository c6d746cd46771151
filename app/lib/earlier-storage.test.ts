/*
 * Lays out a launcher data folder with a settings file and two browser databases, then runs the
 * import against it three times. The first run finds no database and must leave no trace, the
 * second copies the settings, and the third must do nothing. The steps build on each other within
 * one test, since they share the folder and the state of the imported modules.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'

const folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-earlier-'))
// Set before the modules under test are loaded. They are imported inside the test for that reason,
// so that no lookup of the data folder can reach the user's real one.
vi.stubEnv('LAUNCHER_USER_DATA', folder)
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Files that a browser wrote in two runs. The second run changed the theme, removed a calibration, and ended while the
 * browser compacted its files.
 */
const database = {
  '000005.ldb': [
    'yQlEABQMTUVUQTpmaWxlOi8vAQoABQFQCK+zk/Kz1PAXEK0IBBYJQUNDRVNTFSUACQUkGSUsAA8BVkVSU0lPTgEBCRsQMQAxAl8NVIgAAWxpdmVf',
    'cHJlc2V0X2NhbWVyYV9iaW5kaW5nOjBhMWIBAgk1NAExFhn5A3Nob3J0Y3V0ESMIcwEDCR9UAHsAIgBjAG8AbgBjAGUAcgB0ACIAOhUWCGQAZQUQ',
    'MCIASwBlAHkAQQAiACwFMhB0AHIAbAUcAQoIdQBlBRgccwBoAGkAZgAJRhhmAGEAbABzDRwBDE4YABhsAGEAYgBlDU4MIgBDAAFSGGwAIAArACAd',
    'eAB9BWIUtVtuMOiQbqQAAEL+pADapAABeAmkAHQF7ABrJR4xYD5KAQBD/qYA2qYAAXi4fQB9AAotsQJtb2RlbHMuY2F0YWxvZy5jYWNoZTo6RDpc',
    'VlR1YmUgU3R1ZGlvAQRJKgwBWyJ4/gEA/gEA/gEA/gEAqgEANCJdCjEmb2ZmaWNpYWxfLq0DVHB1Ymxpc2hfbWV0YV9jb25jZXJ0AQUtZSh7InRp',
    'dGxlIjoiQwkacCIsInZlcnNpb24iOiIxLjAuMSJ9CgwCcnVucwEGDTUwMQoYH3Zlc3NhcmluZQFTEGZpZwEHDR04eyJ2dHNQYXRoIjoiRDpcMtwB',
    'LCJ9FA0GdGhlbWUBCA0vMGxpZ2h0AAAAAAEAAAABLgIpRAAAAAABAAAAAMDyobAACQNgAf////////8AlQQAAAAAAQAAAAD4zkuumgQIpwQXAAAA',
    'AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAFf7gIskdUfb',
  ].join(''),
  '000006.log': [
    'ytwEpaQAAQsAAAAAAAAABQAAAAEOX2ZpbGU6Ly8AAXJ1bnMCATIBGV9maWxlOi8vAAF2ZXNzYXJpbmVfdGhlbWUFAWRhcmsAKV9maWxlOi8vAAFs',
    'aXZlX3ByZXNldF9jYW1lcmFfYmluZGluZzowYTFiARJNRVRBQUNDRVNTOmZpbGU6Ly8JCMCF0vKz1PAXAQxNRVRBOmZpbGU6Ly8MCMCF0vKz1PAX',
    'EIoI',
  ].join(''),
  '000007.ldb': '',
}

test('what the first launcher kept in its own browser comes into the settings file, once', async () => {
  const settings = { vessarine_config: { vtsPath: 'E:\\newer' } }
  writeFileSync(path.join(folder, 'shared-renderer-state.json'), JSON.stringify(settings))
  const { importEarlierStorage } = await import('./earlier-storage.ts')
  const { changeSharedRendererState, readRecordsForPage, settleSharedRendererState } = await import(
    './renderer-state.ts'
  )
  // With no database, the import returns before it writes its marker `earlier_storage_taken_over`.
  // If it set the marker here, the next call would skip the real settings.
  importEarlierStorage()
  expect(readRecordsForPage().records, 'no browser can be seen yet').toEqual(settings)

  const place = path.join(folder, 'Local Storage', 'leveldb')
  mkdirSync(place, { recursive: true })
  for (const [name, content] of Object.entries(database)) writeFileSync(path.join(place, name), content, 'base64')
  const damaged = path.join(folder, 'browser', 'long-gone', 'Default', 'Local Storage', 'leveldb')
  mkdirSync(damaged, { recursive: true })
  // A log record that is cut off
  writeFileSync(path.join(damaged, '000006.log'), Uint8Array.of(0, 0, 0, 0, 13, 0, 1, ...Array(12).fill(0), 1))
  // The oldest possible time sorts this database first. Only damage in the newest database
  // postpones the import, so this one is passed over.
  utimesSync(damaged, 0, 0)
  importEarlierStorage()
  const key = (code: string) => ({ code, ctrl: true, shift: false, alt: false, label: `Ctrl + ${code}` })
  // The import adds only keys that the file lacks, so `vessarine_config` stays as it was. The
  // browser stores text, so `runs: 2` also shows that values are parsed.
  const taken = {
    ...settings,
    runs: 2,
    vessarine_theme: 'dark',
    live_preset_shortcut_bindings: { concert: key('KeyA'), 宵の部: key('KeyB'), talk: key('KeyC') },
    official_live_preset_publish_meta_concert: { title: 'Concert', version: '1.0.1' },
  }
  expect(readRecordsForPage().records).toEqual({ ...taken, earlier_storage_taken_over: true })

  // A setting that was removed after the import is missing from the file again. Only the marker
  // keeps the next import from bringing it back.
  await changeSharedRendererState([{ path: ['vessarine_theme'], removed: true }])
  importEarlierStorage()
  expect(readRecordsForPage().records).not.toHaveProperty('vessarine_theme')
  await settleSharedRendererState()
})

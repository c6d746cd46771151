/*
 * Checks the pure helpers behind live presets: where the store folder goes, where its folder
 * dialog opens, and which requests share a download or sync. No files or network are needed, only
 * paths and keys.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { startFolderFor, storeFolderIn } from '../lib/preset-store-folder.ts'
import { remotePackageDownloadFlightKey, remoteSyncFlightKey } from './official-live-presets.ts'

test('live presets go straight into a folder that held them before, and into a new folder inside any other', () => {
  // Resolves against the working directory, because the function under test returns absolute
  // paths.
  const inData = (...parts: string[]) => path.resolve('data', ...parts)
  expect(storeFolderIn('data')).toBe(inData('TavrinLivePresets'))
  expect(storeFolderIn('data/tavrinLIVEpresets')).toBe(inData('tavrinLIVEpresets'))
  expect(storeFolderIn('data/live_preset_data/')).toBe(inData('live_preset_data'))
})

// In order: the parent of the stored folder; for a test build, the folder above the program's; for
// an unpacked build, the program's own folder; and without a stored folder, also the program's
// own.
test.each([
  ['/store/Presets', false, '/apps/launcher/launcher.exe', true, '/store'],
  ['/apps/launcher/x', true, '/apps/launcher/launcher.exe', true, '/apps'],
  ['/build/win-unpacked/x', true, '/build/win-unpacked/launcher.exe', true, '/build/win-unpacked'],
  ['', false, '/apps/launcher/launcher.exe', true, '/apps/launcher'],
])(
  'the dialog for the live-preset folder "%s" (test build: %s) of %s begins in a useful folder',
  (storageRoot, developmentBuildPath, program, packed, start) => {
    expect(startFolderFor({ storageRoot, developmentBuildPath }, program, packed)).toBe(start)
  },
)

test('requests for the same package share one download, whatever its members are called', () => {
  const key = remotePackageDownloadFlightKey
  const offer = { packageId: 'tea', version: '1', sha256: 'ABC', downloadUrl: 'https://a/tea.zip' }
  const same = { package_id: ' tea ', version: 1, hash: 'abc', url: 'https://a/tea.zip' }
  // The two spellings differ in member names, spaces, letter case of the hash and type of the
  // version, yet must give one key.
  expect(key({ package: offer })).toBe(key(same))
  // Four different offers need four keys, or one package would be answered with the download of
  // another.
  expect(new Set([offer, { ...offer, version: '2' }, { ...offer, downloadUrl: 'x' }, {}].map(key)).size).toBe(4)
  // Missing members leave their places empty between the colons.
  expect(key({})).toBe('download:unknown:::')
  expect(remoteSyncFlightKey({ url: ' https://a ' })).toBe('sync:https://a:default')
})

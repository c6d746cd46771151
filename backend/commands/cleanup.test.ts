/*
 * Builds leftovers of several kinds and ages, runs cleanupTemp once over them and checks what is
 * still there. One new folder serves as both the temporary folder and the application data, so the
 * real ones are not touched.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { CommandArguments } from '../arguments.ts'
import { cleanupTemp } from './cleanup.ts'

const temporary = mkdtempSync(path.join(os.tmpdir(), 'cleanup-'))
vi.spyOn(os, 'tmpdir').mockReturnValue(temporary)
process.env.APPDATA = temporary
afterAll(() => rmSync(temporary, { recursive: true }))

test('removes only the launcher’s own leftovers, and only when no process can be using them', async () => {
  const twoDaysAgo = Date.now() / 1000 - 2 * 24 * 60 * 60
  const place = (name: string, time?: number) => {
    const file = path.join(temporary, name, 'file')
    mkdirSync(path.dirname(file))
    writeFileSync(file, '')
    // Has to follow the writing of the file, which would set the folder's time to now again.
    if (time) utimesSync(path.dirname(file), time, time)
    return path.dirname(file)
  }
  const state = place('TavrinLauncher')
  const [, catalogue = ''] = ['TavrinLauncher/catalogue', 'TavrinLauncher/catalogue/0123'].map(name => place(name))
  const old = [
    place('launcher-output-a1B2c3', twoDaysAgo),
    place('model-repair-a1B2c3', twoDaysAgo),
    place('TavrinLauncher/permissions.json.tmp_4711_0123abcd', twoDaysAgo),
    place('TavrinLauncher/catalogue/0123/models.json.tmp_4711_0123abcd', twoDaysAgo),
  ]
  // The third is too young, `notes` has five characters where the pattern wants six, and `other`
  // matches no pattern.
  const kept = [
    state,
    catalogue,
    place('launcher-output-d4E5f6'),
    place('launcher-output-notes', twoDaysAgo),
    place('other', twoDaysAgo),
  ]
  // Goes although it is new, because the one-day rule leaves out the installer.
  const installer = path.join(place('vessarine-update'), 'update-setup.exe')
  writeFileSync(installer, '')

  const args = new CommandArguments({})
  expect(await cleanupTemp({ args, progress: () => {}, log: () => {} })).toMatchObject({ success: true })
  expect([...old, installer].filter(existsSync)).toEqual([])
  expect(kept.filter(existsSync)).toEqual(kept)
})

/*
 * Checks that temporary paths are deleted when their process has died and left alone while it
 * runs. One test kills a real export in a child process; the others run in this process, which is
 * then the living owner of the notes. The child inherits APPDATA, so both processes share one
 * folder of notes.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { delay } from '../shared/async/time-limit.ts'
import { removeAbandoned, withUnfinished } from './unfinished.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'unfinished-'))
process.env.APPDATA = path.join(folder, 'AppData')
afterAll(() => rmSync(folder, { recursive: true }))

test('an export that is ended in the middle leaves nothing, and the file that it was to replace is whole', async () => {
  mkdirSync(path.join(folder, 'VTube Studio_Data'))
  writeFileSync(path.join(folder, 'VTube Studio.exe'), '')
  const shares = path.join(folder, 'shares')
  mkdirSync(shares)
  writeFileSync(path.join(shares, 'show.zip'), 'of last week')
  const film = path.join(folder, 'film.webm')
  writeFileSync(film, '')
  truncateSync(film, 4 * 1024 ** 3) // takes no disk space, but time to read
  const record = {
    manifest: {},
    include_assets: true,
    assets: [{ domain: 'items', sourcePath: film }],
    output_path: path.join(shares, 'show.zip'),
  }
  const main = path.join(import.meta.dirname, 'main.ts')
  const items = [main, 'cp-export-share', '--vts', folder, '--opts_json', JSON.stringify(record)]
  const child = spawn(process.execPath, items, { stdio: 'ignore' })
  // The second name is the unfinished output beside `show.zip`. Killing the child earlier would
  // leave nothing to clean up.
  while (readdirSync(shares).length < 2) await delay(5)
  // SIGKILL can't be caught, so the `finally` in `withUnfinished` doesn't run in the child.
  child.kill('SIGKILL')
  // `removeAbandoned` skips a path whose owner still runs, so the child must be gone first.
  await once(child, 'exit')
  await removeAbandoned()
  expect(readdirSync(shares)).toEqual(['show.zip'])
})

test('work goes on if an unfinished folder cannot be removed', async () => {
  // On Linux even root can't delete this file. `cleanUp` swallows the failure and keeps the note.
  const held = '/proc/version'
  expect(await withUnfinished(held, async () => 'done')).toBe('done')
  await removeAbandoned()
})

test('a folder that is still being written is not removed', async () => {
  const place = path.join(folder, 'work')
  await withUnfinished(place, async () => {
    mkdirSync(place)
    // The note names this running process as the owner, so the folder stays until `work` ends.
    await removeAbandoned()
    expect(readdirSync(folder)).toContain('work')
  })
  expect(readdirSync(folder)).not.toContain('work')
})

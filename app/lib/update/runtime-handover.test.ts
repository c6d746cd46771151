/*
 * Checks how the answer to a runtime stop is judged before an update, and which backups of the
 * model cache are made and deleted. The verdicts come from plain objects, while the backup tests
 * work on real folders below a temporary `APPDATA`. That variable has to be set before the tested
 * functions run, since they work out their folders on each call.
 */
import { mkdir, mkdtemp, readdir, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRuntimeRecoveryBackup, pruneRuntimeRecoveryBackups } from './recovery-backups.ts'
import { judgeStop } from './runtime-handover.ts'

/**
 * An answer that passes every check; the cases below change one or two members of it to show which
 * of them decides.
 */
const saved = { success: true, runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true }

// The state `ABSENT ` has capitals and a trailing space on purpose: it must still be recognised as
// absent, or the verdict would be `recovered`.
test.each([
  ['was not running', { success: true, runtimeWasActive: false }, 'released'],
  ['was saved and is down', saved, 'released'],
  ['still holds the drive', { ...saved, vfsUnmounted: false }, 'blocked'],
  ['says nothing of having run', { success: true }, 'blocked'],
  ['failed to stop', { ...saved, success: false }, 'blocked'],
  [
    'was recovered, and nothing older exists',
    { ...saved, runtimeRecovered: true, fallbackCache: { state: 'ABSENT ' } },
    'released',
  ],
  [
    'was recovered',
    { ...saved, runtimeRecovered: true, recoveryResult: { fallbackCache: { state: 'verified' } } },
    'recovered',
  ],
  ['was recovered, but holds the drive', { ...saved, runtimeRecovered: true, vfsUnmounted: false }, 'blocked'],
])('before an update, a runtime that %s counts as %s', (_case, answer, kind) => {
  expect(judgeStop(answer).kind).toBe(kind)
})

async function applicationData(): Promise<string> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-update-'))
  vi.stubEnv('APPDATA', folder)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })
  return path.join(folder, 'TavrinLauncher')
}

test('a backup before an update copies only cache files, and replaces older backups except those of a recent reset', async () => {
  const state = await applicationData()
  const backups = path.join(state, 'recovery_backups')
  // All three folders are new, so age spares none of the update backups: the limit of one leaves
  // room only for the backup made below. The reset folder stays because its name doesn't match the
  // update pattern and its modification time is recent.
  for (const name of ['before-update-old', 'before-installer-update', 'reset-2027-01-01']) {
    await mkdir(path.join(backups, name), { recursive: true })
  }
  await mkdir(path.join(state, 'encrypted_cache', 'inner'), { recursive: true })
  for (const name of ['a.cache', 'a.manifest.bak', 'b.tmp']) {
    await writeFile(path.join(state, 'encrypted_cache', name), name)
  }
  const made = await createRuntimeRecoveryBackup('not saved')
  expect(await readdir(path.join(made, 'encrypted_cache'))).toEqual(['a.cache', 'a.manifest.bak'])
  expect((await readdir(backups)).toSorted()).toEqual([path.basename(made), 'reset-2027-01-01'])
})

test('no backup is made before an update when there is no model cache', async () => {
  const state = await applicationData()
  expect(await createRuntimeRecoveryBackup('not saved')).toBe('')
  // Not even the state folder may have been created, so listing it fails and gives the empty list.
  expect(await readdir(state).catch(() => [])).toEqual([])
  await mkdir(state)
  // The link points to itself, so listing it fails with an error other than a missing folder. That
  // must reject, not pass for an empty cache.
  await symlink('encrypted_cache', path.join(state, 'encrypted_cache'))
  await expect(createRuntimeRecoveryBackup('not saved'), 'a cache that cannot be listed').rejects.toThrow()
})

test('the newest backup is kept, and for a year also those that undo a reset', async () => {
  const backups = path.join(await applicationData(), 'recovery_backups')
  const day = 24 * 60 * 60
  for (const [name, age] of [
    ['before-update-a', 3],
    ['before-installer-update', 1],
    ['reset-old', 366],
    ['reset-older', 367],
    ['reset-recent', 300],
  ] as const) {
    await mkdir(path.join(backups, name), { recursive: true })
    // `utimes` takes seconds, not milliseconds. The time is set after `mkdir`, which would
    // otherwise leave the current one.
    const time = Date.now() / 1000 - age * day
    await utimes(path.join(backups, name), time, time)
  }
  // Four folders are candidates: both update backups and the resets of 366 and 367 days. The one
  // aged a day is kept and three go; `reset-recent` is no candidate, so it isn't counted as kept.
  expect(await pruneRuntimeRecoveryBackups()).toEqual({ kept: 1, removed: 3, failed: 0 })
  expect((await readdir(backups)).toSorted()).toEqual(['before-installer-update', 'reset-recent'])
})

/*
 * Checks how lookups tell a missing file from one that is refused or on a disk that is away.
 * Temporary folders and dangling links supply the missing cases, while overridden
 * `node:fs/promises` calls fail with chosen error codes. These overrides and the record of refused
 * paths outlive a single test, so a lasting override must be restored before the next one.
 */
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { readdir, readFile, realpath } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  isDeleted,
  namesIn,
  namesOnConnectedDisk,
  readIfThere,
  realpathIfReadable,
  realpathIfThere,
  statIfThere,
  statOnConnectedDisk,
} from './file-lookup.ts'

vi.mock('node:fs/promises', { spy: true })

test('a file that is just being replaced is neither missing nor a failure', async () => {
  const refusal = Object.assign(new Error('Held'), { code: 'EPERM' })
  // `untilAllowed` uses up both refusals, 20 ms apart, and the third attempt gives the text, so
  // `list.json` need not exist.
  vi.mocked(readFile).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal).mockResolvedValueOnce('new')
  expect(await readIfThere('list.json')).toBe('new')
})

test('only a missing folder has no names; one that refuses or fails is a failure', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'names-'))
  writeFileSync(path.join(folder, 'hat.png'), '')
  expect(await namesIn(folder)).toEqual(['hat.png'])
  expect(await namesIn(path.join(folder, 'none'))).toEqual([])
  expect(await statIfThere(path.join(folder, 'hat.png', 'below a file'))).toBeNull()
  // `EIO` fails at once, but `EPERM` only after a second of retries, so the override must reject
  // repeatedly. Its errors have no `path`, so no refusal is remembered and `isDeleted` waits
  // again.
  for (const code of ['EIO', 'EPERM']) {
    vi.mocked(readdir).mockImplementation(async () => Promise.reject(Object.assign(new Error('No'), { code })))
    await expect(namesIn(folder)).rejects.toThrow('No')
    expect(await isDeleted(path.join(folder, 'gone.png'))).toBe(false)
  }
  vi.mocked(readdir).mockRestore()
})

test('a path on a disk whose paths Windows cannot resolve stays as it is', async () => {
  vi.mocked(realpath).mockRejectedValueOnce(Object.assign(new Error('No'), { code: 'EISDIR' }))
  expect(await realpathIfThere('R:/VTube Studio')).toBe('R:/VTube Studio')
})

test('a folder that is held for a moment is still found behind its link', async () => {
  // The temporary folder may itself lie behind a link; unresolved, `home` would then differ from
  // the result.
  const home = await realpath(mkdtempSync(path.join(os.tmpdir(), 'linked-')))
  symlinkSync(home, path.join(home, 'link'))
  vi.mocked(realpath).mockRejectedValueOnce(Object.assign(new Error('Held'), { code: 'EBUSY' }))
  expect(await realpathIfReadable(path.join(home, 'link'))).toBe(home)
})

test('a file is deleted only when its folder was seen without it', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'deleted-'))
  writeFileSync(path.join(folder, 'Hat.png'), '')
  expect(await isDeleted(path.join(folder, 'hat.png'))).toBe(false)
  expect(await isDeleted(path.join(folder, 'scarf.png'))).toBe(true)
  expect(await isDeleted(path.join(folder, 'disk that is away', 'scarf.png'))).toBe(false)
})

test('a folder that was deleted is empty; one on a disk that is away throws', async () => {
  const home = mkdtempSync(path.join(os.tmpdir(), 'away-'))
  const link = path.join(home, 'Items')
  // A dangling link acts as the disk that is away: listing it gives `ENOENT`, yet `home` still has
  // the name `Items`, so it wasn't deleted.
  symlinkSync(path.join(home, 'no such disk'), link)
  // The direct parent can't be listed, so the answer comes one level up: `home` lacks `deleted`.
  expect(await namesOnConnectedDisk(path.join(home, 'deleted', 'with its parent'))).toEqual([])
  expect(await statOnConnectedDisk(path.join(home, 'gone.png'))).toBeNull()
  await expect(namesOnConnectedDisk(link)).rejects.toThrow('ENOENT')
  await expect(statOnConnectedDisk(path.join(link, 'hat.png'))).rejects.toThrow('ENOENT')
})

test('a file that was refused for a whole second is not waited for again soon', async () => {
  const refuse = (file: string) => async () => {
    // `mayRetry` remembers refusals by the error's `path`; without it, the second wait would last
    // a second, too.
    throw Object.assign(new Error('No'), { code: 'EACCES', path: file })
  }
  const waitFor = async (file: string) => {
    vi.mocked(readFile).mockImplementation(refuse(file))
    const startedAt = Date.now()
    await expect(readIfThere(file)).rejects.toThrow('No')
    return Date.now() - startedAt
  }
  expect(await waitFor('locked.json')).toBeGreaterThan(900)
  expect(await waitFor('locked.json')).toBeLessThan(500)
  expect(await waitFor('other.json')).toBeGreaterThan(900)
  vi.mocked(readFile).mockRestore()
})

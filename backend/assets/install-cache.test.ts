/*
 * Runs `unlessInstalled` against real files and checks when it calls the installer, when it syncs
 * and what it returns. The tests share one state folder and depend on their order: the first
 * creates the folder and `mug.png`, which later ones rely on.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { unlessInstalled } from './install-cache.ts'

// `useOwnApplicationData()` runs at once and only the function it returns waits for the end, so
// the path below is computed after that call.
afterAll(useOwnApplicationData())
const cacheFile = path.join(backendStateFolder(), 'installed-assets.json')

test('an installed asset is not installed again, also after the cache was damaged', async () => {
  const folder = backendStateFolder()
  const source = path.join(folder, 'mug.png')
  const target = path.join(folder, 'installed mug.png')
  mkdirSync(folder, { recursive: true })
  writeFileSync(source, 'mug')
  writeFileSync(cacheFile, '')
  const names = { fileName: 'mug.png', runtimeName: 'mug.png', installedResourceId: 'mug.png' }
  const install = vi.fn(async () => {
    writeFileSync(target, readFileSync(source))
    return [{ ...names, targetPath: target }]
  })
  // The first pass gets the installer's own results, the second the stored ones with `wasThere:
  // true`; `toEqual` treats an undefined member as absent.
  for (const wasThere of [undefined, true]) {
    expect(await unlessInstalled(source, {}, install)).toEqual([{ ...names, targetPath: target, wasThere }])
  }
  expect(install).toHaveBeenCalledOnce()
  rmSync(target)
  await unlessInstalled(source, {}, install)
  expect(install).toHaveBeenCalledTimes(2)
})

test('an asset is on disk before the cache records it as installed', async () => {
  const folder = backendStateFolder()
  const [source, target] = ['hat.png', 'installed hat.png'].map(name => path.join(folder, name)) as [string, string]
  writeFileSync(source, 'hat')
  // Opened only to reach the prototype that file handles share: a spy there also catches syncs of
  // handles opened elsewhere, and notes at each one whether the record already names the target.
  const opened = await open(source)
  const isNoted = () => existsSync(cacheFile) && readFileSync(cacheFile, 'utf8').includes('installed hat.png')
  const noted: boolean[] = []
  const sync = vi
    .spyOn(Object.getPrototypeOf(opened), 'sync')
    .mockImplementation(async () => void noted.push(isNoted()))
  await opened.close()
  await unlessInstalled(source, {}, async () => {
    writeFileSync(target, 'hat')
    return [{ fileName: 'hat.png', runtimeName: 'hat.png', installedResourceId: 'hat.png', targetPath: target }]
  })
  sync.mockRestore()
  // the image is on disk before the record says so
  expect([noted, isNoted()]).toEqual([[false, false], true])
})

test('assets are installed although the cache cannot be written', async () => {
  rmSync(cacheFile, { force: true })
  // A folder in the file's place makes writing the record fail, which must not fail the
  // installation.
  mkdirSync(cacheFile)
  expect(await unlessInstalled(path.join(backendStateFolder(), 'mug.png'), {}, async () => [])).toEqual([])
  rmSync(cacheFile, { recursive: true })
})

/*
 * Checks with real files that `unlessInstalled` runs the installer once, answers the repeat from
 * its stored record, and runs the installer again when the installed copy is gone.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { unlessInstalled } from './installed-before.ts'

afterAll(useOwnApplicationData())

test('what is in its place is not installed again, also after its memory was damaged', async () => {
  const folder = backendStateFolder()
  const source = path.join(folder, 'mug.png')
  const target = path.join(folder, 'installed mug.png')
  mkdirSync(folder, { recursive: true })
  writeFileSync(source, 'mug')
  // Empty text is not valid JSON, so the first call has to start with nothing remembered.
  writeFileSync(path.join(folder, 'installed-assets.json'), '')
  const names = { fileName: 'mug.png', runtimeName: 'mug.png', installedResourceId: 'mug.png' }
  const install = vi.fn(async () => {
    writeFileSync(target, readFileSync(source))
    return [{ ...names, targetPath: target }]
  })
  for (const wasThere of [undefined, true]) {
    expect(await unlessInstalled(source, {}, install)).toEqual([{ ...names, targetPath: target, wasThere }])
  }
  expect(install).toHaveBeenCalledOnce()
  // The source stays as it was, so only the missing target can cause the second install.
  rmSync(target)
  await unlessInstalled(source, {}, install)
  expect(install).toHaveBeenCalledTimes(2)
})

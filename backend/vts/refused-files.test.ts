import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { recordsIn } from '../../shared/records.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { readBackgrounds } from './background-files.ts'
import { inky } from './fixtures/sample-models.ts'
import { bridge, useBridge } from './fixtures/shared-bridge.ts'
import { findModelLocation, listModelFiles } from './model-file.ts'

/** Tests that a file or folder which the system refuses to read costs only itself. */

const refused = vi.hoisted(() => new Set<string>())

vi.mock('node:fs/promises', async importOriginal => {
  const files = await importOriginal<typeof import('node:fs/promises')>()
  const refusing = (call: (file: string, ...others: unknown[]) => unknown) => {
    return async (file: string, ...others: unknown[]) => {
      if (!refused.has(String(file))) return call(file, ...others)
      throw Object.assign(new Error(`EACCES: ${file}`), { code: 'EACCES', syscall: 'open', path: file })
    }
  }
  const names = ['lstat', 'stat', 'readdir', 'readFile', 'open'] as const
  return { ...files, ...Object.fromEntries(names.map(name => [name, refusing(files[name] as never)])) }
})
afterEach(() => refused.clear())

let vts: SimulatedVts

useBridge(async () => {
  vts = await startSimulatedVts()
  return vts
})

test('a background that cannot be read stays in the list with its hotkey', async () => {
  const { backgrounds } = vts.folders
  const before = await readBackgrounds(backgrounds)
  refused.add(path.join(backgrounds, 'beach.png'))
  const names = (await readBackgrounds(backgrounds)).map(({ name }) => name)
  expect(names).toContain('beach')
  expect(names).toEqual(before.map(({ name }) => name))
})

test('twelve model folders that cannot be read cost a second together, once, and hide no other model', async () => {
  const { models } = vts.folders
  const known = await findModelLocation(models, { modelID: inky })
  for (const number of Array(12).keys()) {
    const folder = path.join(models, `locked ${number}`)
    mkdirSync(folder)
    writeFileSync(path.join(folder, 'a.vtube.json'), '{}')
    refused.add(number % 2 === 0 ? folder : path.join(folder, 'a.vtube.json'))
  }
  const errors: unknown[] = []
  const milliseconds = async () => {
    const began = performance.now()
    await listModelFiles(models, error => errors.push(error))
    return performance.now() - began
  }
  expect(await milliseconds()).toBeLessThan(1900)
  expect(await milliseconds()).toBeLessThan(500)
  expect(errors).toHaveLength(24)
  expect(await findModelLocation(models, { modelID: inky })).toEqual(known)
  await expect(findModelLocation(models, { modelID: 'of a locked folder?' })).rejects.toThrow('EACCES')
})

test('items can be clicked although the folder of their pictures or that of the item scenes cannot be read', async () => {
  const read = async () => {
    const { success, items, itemScenes } = await bridge.call('get_items', { include_available_files: 'true' })
    const mug = recordsIn(items).find(({ fileName }) => fileName === 'mug.png')
    return { success, mug, scenes: recordsIn(itemScenes).length }
  }
  const { mug, scenes } = await read()
  expect(scenes).toBeGreaterThan(0)
  refused.add(vts.folders.itemScenes)
  expect(await read()).toEqual({ success: true, mug, scenes: 0 })
  refused.clear()
  refused.add(vts.folders.items)
  expect(await read()).toMatchObject({ success: true, mug: { type: 'PNG', loadedCount: 0 }, scenes })
})

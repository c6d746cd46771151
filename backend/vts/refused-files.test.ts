import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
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
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 20, modelLoadPause: 0 } })
  copyModel('Nimbus')
  await vts.start()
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

test.each([
  ['the file of the colour overlays', () => path.join(backendStateFolder(), 'co_light_presets.json'), true],
  ["the file of the model's hotkeys", () => path.join(vts.folders.models, 'Inky', 'Inky.vtube.json'), false],
])('backgrounds keep their hotkeys although %s cannot be read', async (_, fileOf, isCompared) => {
  expect(await bridge.call('co_reload')).toEqual({ success: true })
  const before = await bridge.call('list_backgrounds')
  expect(before).toMatchObject({ unboundCount: 0, reloadStatus: { success: true, needsReload: false } })
  refused.add(fileOf())
  const { backgrounds, reloadStatus } = await bridge.call('list_backgrounds')
  expect(backgrounds).toEqual(before.backgrounds)
  const refusal = { success: false, error_en: expect.stringContaining('“Inky.vtube.json” cannot be opened now') }
  expect(reloadStatus).toMatchObject(isCompared ? { success: true, needsReload: false } : refusal)
})

const copyModel = (name: string) => {
  const { models } = vts.folders
  cpSync(path.join(models, name), path.join(models, `${name} - Copy`), { recursive: true })
}

test.each([
  ['a copy that VTube Studio knows', 'Nimbus', () => {}],
  ['a copy that came later', 'Ember', () => copyModel('Ember')],
])('while the folder of the model on stage cannot be read, %s is not changed', async (_, name, prepare) => {
  prepare()
  const [folder, copy] = [name, `${name} - Copy`].map(each => path.join(vts.folders.models, each)) as [string, string]
  const contentOfCopy = () => readFileSync(path.join(copy, `${name}.vtube.json`), 'utf8')
  const before = contentOfCopy()
  onTestFinished(() => vts.user.loadModel(inky))
  await vts.user.loadModel(JSON.parse(before).ModelID)
  refused.add(folder)
  const error_en = expect.stringContaining(`“${name}” cannot be opened now`)
  expect(await bridge.call('co_reload')).toMatchObject({ success: false, error_en })
  expect(contentOfCopy()).toBe(before)
  refused.clear()
  refused.add(copy)
  expect(await bridge.call('co_reload')).toEqual({ success: true })
})

test('twelve model folders that cannot be read cost a second together, once, and hide no other model', async () => {
  const { models } = vts.folders
  const model = { modelID: inky, copiesInVts: async () => ({ count: 1, startedAt: Date.now() }) }
  const known = await findModelLocation(models, model)
  for (const number of Array(12).keys()) {
    const folder = path.join(models, `A locked model ${number}`)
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
  expect(await findModelLocation(models, model)).toEqual(known)
  await expect(findModelLocation(models, { modelID: 'of a locked folder?' })).rejects.toThrow('EACCES')
})

test('items can be clicked although the folder of their pictures or that of the item scenes cannot be read', async () => {
  const read = async () => {
    const { success, items, itemScenes, sceneFailure } = await bridge.call('get_items', {
      include_available_files: 'true',
    })
    const mug = recordsIn(items).find(({ fileName }) => fileName === 'mug.png')
    return { success, mug, scenes: recordsIn(itemScenes).length, sceneFailure }
  }
  const { mug, scenes } = await read()
  expect(scenes).toBeGreaterThan(0)
  refused.add(vts.folders.itemScenes)
  const sceneFailure = { success: false, error_en: expect.stringContaining('“ItemScenes” cannot be opened now') }
  expect(await read()).toMatchObject({ success: true, mug, scenes: 0, sceneFailure })
  refused.clear()
  refused.add(vts.folders.items)
  expect(await read()).toMatchObject({ success: true, mug: { type: 'PNG', loadedCount: 0 }, scenes })
})

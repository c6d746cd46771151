/*
 * Checks that files which can't be read for a moment, or are half written, are not taken for
 * missing or damaged for good. The tests work on the folder of a simulated VTube Studio and make
 * `open` and `readFile` fail on demand. Each test has to reset these mocks, because they are
 * shared by the whole module.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { open, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { cardImageOf } from './card-image.ts'
import { presetExtension, writePreset } from './effect-presets.ts'
import { inky } from './fixtures/sample-models.ts'
import { type Installation, installationAt } from './installation.ts'
import { itemAsset } from './item-assets.ts'
import { readSavedScenes } from './item-scene-library.ts'
import { readModelFile, requireModelFile } from './model-file.ts'

// With `spy`, the real functions keep working until a test overrides them.
vi.mock('node:fs/promises', { spy: true })

let vts: SimulatedVts

beforeAll(async () => {
  vts = await startSimulatedVts({ running: false })
})
afterAll(() => vts.stop())

test.each<[string, (installation: Installation) => Promise<unknown>, object]>([
  ["a model's configuration", ({ models }) => readModelFile(models, { modelID: inky }), { modelID: inky }],
  [
    'an item scene',
    async vts => (await readSavedScenes(vts, false)).find(({ name }) => name === 'Karaoke'),
    { publishable: true },
  ],
  ['a video', ({ items }) => itemAsset(items, 'confetti.webm', 'video'), { hasSound: true }],
  [
    'a picture',
    ({ backgrounds }) => cardImageOf(path.join(backgrounds, 'beach.png')),
    { thumbnailBase64: expect.any(String) },
  ],
])('%s that was held at the first look is there at the next', async (_, look, expected) => {
  // Both functions fail until they are reset, so retries within the first look fail as well. That
  // look may cope or throw, but if it throws, it must pass on this very error.
  const held = Object.assign(new Error('held'), { code: 'EIO', syscall: 'read' })
  for (const call of [open, readFile]) vi.mocked(call).mockRejectedValue(held)
  await look(installationAt(vts.folder)).catch(error => expect(error).toBe(held))
  for (const call of [open, readFile]) vi.mocked(call).mockReset()
  // A first look that had cached its failure would show here.
  expect(await look(installationAt(vts.folder))).toMatchObject(expected)
})

test("a model's configuration that VTube Studio is just writing is not missing", async () => {
  const { models } = installationAt(vts.folder)
  const { path: file } = await requireModelFile(models, { modelID: inky })
  const content = await readFile(file, 'utf8')
  await writeFile(file, content.slice(0, 99))
  // Not awaited yet: the lookup has to meet the truncated JSON first, and the full content returns
  // only after 150 ms.
  const found = requireModelFile(models, { modelID: inky })
  await delay(150)
  await writeFile(file, content)
  expect(await found).toMatchObject({ modelID: inky })
})

test('an effect preset that is held while it is saved keeps what VTube Studio has stored in it', async () => {
  const { effects } = installationAt(vts.folder)
  const fileOf = (name: string) => path.join(effects, name + presetExtension)
  for (const name of ['mine', 'another']) {
    // The note tells which file served as the pattern.
    writeFileSync(fileOf(name), JSON.stringify({ Note: `of ${name}`, Values: { bloom: 0.5 } }))
  }
  const held = Object.assign(new Error('held'), { code: 'EIO', syscall: 'read' })
  // The first read succeeds and a second one would fail. If saving read `mine` twice, it could
  // fall back to `another` as the pattern and lose the note. `readFileSync` is not mocked, so it
  // reaches the disk.
  const read = vi.mocked(readFile).mockImplementationOnce(async file => readFileSync(String(file), 'utf8'))
  read.mockRejectedValueOnce(held)
  await writePreset(effects, 'mine', new Map([['bloom', '0.7']]), new Set())
  read.mockReset()
  expect(JSON.parse(readFileSync(fileOf('mine'), 'utf8'))).toEqual({ Note: 'of mine', Values: { bloom: 0.7 } })
})

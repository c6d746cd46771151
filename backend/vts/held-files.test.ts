import { open, readFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { cardImageOf } from './card-image.ts'
import { inky } from './fixtures/sample-models.ts'
import { type Installation, installationAt } from './installation.ts'
import { itemAsset } from './item-assets.ts'
import { readSavedScenes } from './item-scene-library.ts'
import { readModelFile } from './model-file.ts'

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
  const held = Object.assign(new Error('held'), { code: 'EIO', syscall: 'read' })
  for (const call of [open, readFile]) vi.mocked(call).mockRejectedValue(held)
  await look(installationAt(vts.folder)).catch(error => expect(error).toBe(held))
  for (const call of [open, readFile]) vi.mocked(call).mockReset()
  expect(await look(installationAt(vts.folder))).toMatchObject(expected)
})

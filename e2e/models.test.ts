import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeSampleModels } from '../simulators/models/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

let userData: string
let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-models-'))
  vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  launcher = await startLauncher({ userData, vtsRoot: vts.folder })
}, 60_000)

afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
}, 60_000)

test('a click on a card puts its model on stage, and the card says so', async () => {
  await waitFor(`document.querySelectorAll('.btn-launch').length`, 11)
  // VTube Studio is closed before the first, and has to look for the second among the encrypted ones again
  for (const [file, name] of [
    ['Kohaku_v3.dat', 'Kohaku Summer Festival'],
    ['Inky.vtube.json', 'Inky'],
    ['Yuzu.dat', 'Yuzu'],
  ]) {
    await userOf(launcher).clickOn(`.btn-launch[data-path$="${file}"]`)
    await expect.poll(async () => (await vts.state().catch(() => null))?.model?.name, { timeout: 30_000 }).toBe(name)
    await waitFor(`document.querySelector('.is-live .model-name')?.textContent`, name)
    await waitFor(`document.querySelector('#modal-progress.active') === null`, true)
  }
}, 90_000)

test('the next start shows the cards although nothing answers', async () => {
  await launcher.close()
  await vts.quit()
  launcher = await startLauncher({ userData, vtsRoot: vts.folder, backend: path.join(vts.folder, 'gone.mjs') })
  await waitFor(`document.querySelectorAll('.btn-launch').length`, 11)
}, 60_000)

async function waitFor(expression: string, value: unknown): Promise<void> {
  await expect.poll(() => launcher.evaluate(expression), { timeout: 15_000, interval: 50 }).toBe(value)
}

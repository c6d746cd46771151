import { renameSync } from 'node:fs'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { argumentsIn } from '../command-line.ts'
import { scanModels } from '../models/scan-models.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import type { LoadOutcome } from '../vts/model-file-reload.ts'
import { loadModel } from './models-load.ts'

/** Replaces the outcome of a load, since VTube Studio gets a minute for it. */
const forced = vi.hoisted(() => ({ outcome: null as LoadOutcome | null }))
vi.mock('../vts/model-file-reload.ts', async original => {
  const actual = await original<typeof import('../vts/model-file-reload.ts')>()
  const load: typeof actual.loadModel = async (...args) => forced.outcome ?? actual.loadModel(...args)
  return { ...actual, loadModel: load }
})

let vts: SimulatedVts
let removeData: () => void

beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ settings: { modelLoadPause: 0, modelLoadTime: 0, permission: 'allow' } })
})
afterAll(async () => {
  await vts.stop()
  removeData()
})

const load = (name: string) =>
  loadModel({ args: argumentsIn(['--vts', vts.folder, '--product', name]), progress: () => {}, log: () => {} })
const modelOnStage = async () => (await vts.state()).model?.name

/** Renames the folder of a model, and looks at the models like the page. */
async function rename(before: string, after: string): Promise<void> {
  renameSync(path.join(vts.folders.models, before), path.join(vts.folders.models, after))
  scanModels(vts.folder)
  await setImmediate()
}

test('a model that was renamed while VTube Studio runs waits for its restart, and the stage stays as it is', async () => {
  scanModels(vts.folder)
  await setImmediate()
  expect(await load('Inky')).toMatchObject({ success: true })
  // In its first second, VTube Studio would still find the new place
  await delay(1000)
  await rename('Morel', 'Morel the Great')
  expect(await load('Morel')).toMatchObject({ success: false, code: 'MODEL_NOT_AVAILABLE_IN_VTS' })
  expect(await modelOnStage()).toBe('Inky')

  await rename('Morel the Great', 'Morel')
  expect(await load('Morel')).toMatchObject({ success: true })
  expect(await load('Inky')).toMatchObject({ success: true })

  await rename('Morel', 'Morel the Great')
  await vts.quit()
  await vts.start()
  expect(await load('Morel')).toMatchObject({ success: true })
  expect(await modelOnStage()).toBe('Morel')
})

test('a model that VTube Studio does not show in time is no success', async () => {
  forced.outcome = 'loading'
  expect(await load('Ember')).toMatchObject({ success: false, code: 'MODEL_NOT_SHOWN' })
})

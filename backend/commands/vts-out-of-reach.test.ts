import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { argumentsIn } from '../command-line.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { commands } from './index.ts'

/** Simulates a VTube Studio with administrator rights beside a launcher without them. */
vi.mock('../../platform/processes.ts', async original => {
  const processes = await original<typeof import('../../platform/processes.ts')>()
  const findProcesses: typeof processes.findProcesses = async file =>
    (await processes.findProcesses(file)).map(found => ({ ...found, isOutOfReach: true }))
  return { ...processes, findProcesses }
})

let vts: SimulatedVts
let removeData: () => void
beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
})
afterAll(async () => {
  await vts.stop()
  removeData()
})

async function run(name: keyof typeof commands, ...items: string[]) {
  const command = await commands[name]()
  const args = argumentsIn(['--vts', vts.folder, ...items])
  return command?.({ args, progress: () => {}, log: () => {} })
}

test('a VTube Studio that runs as administrator is used as it is, and a sentence says what it must be closed for', async () => {
  const refusal = {
    success: false,
    code: 'VTS_OUT_OF_REACH',
    error_en: expect.stringContaining('Close it and start it'),
  }
  expect(await run('check-vts')).toMatchObject({ success: true, vts_running: true })
  expect(await run('ensure-vts-ready')).toEqual({ success: true })
  expect(await run('launch-all')).toMatchObject(refusal)
  expect(await run('prepare-encrypted-runtime')).toMatchObject(refusal)
  await vts.user.switchApi(false)
  expect(await run('ensure-vts-ready')).toMatchObject(refusal)
  expect(vts.runs()).toMatchObject({ starts: [{}], ends: [] })
})

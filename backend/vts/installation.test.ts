import { expect, test, vi } from 'vitest'
import { findProcesses } from '../../platform/processes.ts'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { closeProgram, installationAt, startProgram } from './installation.ts'

// Who waits for its end, too, may be the first to start it again.
const startsElsewhere = vi.hoisted(() => vi.fn())
vi.mock('../../platform/processes.ts', async original => {
  const processes = await original<typeof import('../../platform/processes.ts')>()
  const waitForEnd: typeof processes.waitForEnd = async (...given) => {
    const hasEnded = await processes.waitForEnd(...given)
    await startsElsewhere()
    return hasEnded
  }
  return { ...processes, waitForEnd }
})

test('VTube Studio comes back once from a restart, whoever is the first to start it', async () => {
  const removeData = useOwnApplicationData()
  const vts = await startSimulatedVts({ settings: { runsTwice: true } })
  startsElsewhere.mockImplementationOnce(() => vts.start())
  const installation = installationAt(vts.folder)
  await startProgram(installation, false, await closeProgram(installation, vts.port))
  expect(await findProcesses(vts.programFile)).toHaveLength(1)
  await vts.stop()
  removeData()
})

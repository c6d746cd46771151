import { expect, test, vi } from 'vitest'
import { endProcess, findProcesses } from '../../platform/processes.ts'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { closeProgram, installationAt, startProgram } from './installation.ts'

/** Called when VTube Studio has ended, in place of another process that restarts it at once. */
const startsElsewhere = vi.hoisted(() => vi.fn())
vi.mock('../../platform/processes.ts', async original => {
  const processes = await original<typeof import('../../platform/processes.ts')>()
  const waitForEnd: typeof processes.waitForEnd = async (running, milliseconds) => {
    const hasEnded = await processes.waitForEnd(running, milliseconds / 20)
    await startsElsewhere()
    return hasEnded
  }
  return { ...processes, waitForEnd }
})

test('a VTube Studio that is busy for 20 s can still save its files before it closes', async () => {
  const vts = await startSimulatedVts({ settings: { quitTime: 1000 } })
  await closeProgram(installationAt(vts.folder), vts.port)
  expect(vts.runs().ends).toHaveLength(1)
  await vts.stop()
})

test.each([
  ['one that closes', 0],
  ['one that hangs', 600_000],
])('VTube Studio comes back once from a restart, whoever is the first to start it: %s', async (_, quitTime) => {
  const removeData = useOwnApplicationData()
  const vts = await startSimulatedVts({ settings: { runsTwice: true, quitTime } })
  const installation = installationAt(vts.folder)
  const [before] = await findProcesses(vts.programFile)
  startsElsewhere.mockImplementationOnce(() => vts.start())
  await startProgram(installation, false, await closeProgram(installation, vts.port))
  const after = await findProcesses(vts.programFile)
  expect(after).toEqual([expect.not.objectContaining({ pid: before?.pid })])
  await Promise.all(after.map(endProcess))
  await vts.stop()
  removeData()
})

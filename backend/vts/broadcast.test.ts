import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { LiveSession } from './session.ts'

// Only a program that should have opened its port by now is listened for.
vi.mock('./installation.ts', async original => ({
  ...(await original<typeof import('./installation.ts')>()),
  runningProgram: async () => ({ pid: 1, startedAt: Date.now() - 60_000, program: '', commandLine: [] }),
}))

test('a port that is not in the saved configuration is heard of', async () => {
  const removeData = useOwnApplicationData()
  const broadcastPort = 20_000 + (process.pid % 12_000)
  process.env.VTS_BROADCAST_PORT = String(broadcastPort)
  const vts = await startSimulatedVts({ settings: { broadcastPort } })
  const { configuration } = installationAt(vts.folder)
  writeFileSync(configuration, readFileSync(configuration, 'utf8').replace(String(vts.port), '9'))

  const session = new LiveSession(installationAt(vts.folder), () => {})
  expect(await session.connected(10_000)).toBe(true)
  session.close()
  await vts.stop()
  removeData()
})

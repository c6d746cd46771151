import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { LiveSession } from './session.ts'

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

import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test, vi } from 'vitest'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { LiveSession } from './session.ts'

// Only a program that should have opened its port by now is listened for.
vi.mock('./installation.ts', async original => {
  const installation = await original<typeof import('./installation.ts')>()
  const runningProgram: typeof installation.runningProgram = async place => {
    const running = await installation.runningProgram(place)
    return running && { ...running, startedAt: Date.now() - 60_000 }
  }
  return { ...installation, runningProgram }
})

test('a port that is not in the saved configuration is heard of, and nobody else’s is believed', async () => {
  const removeData = useOwnApplicationData()
  const broadcastPort = 20_000 + (process.pid % 12_000)
  process.env.VTS_BROADCAST_PORT = String(broadcastPort)
  const vts = await startSimulatedVts({ settings: { broadcastPort } })
  const { configuration } = installationAt(vts.folder)
  writeFileSync(configuration, readFileSync(configuration, 'utf8').replace(String(vts.port), '9'))

  const visit = vi.fn()
  const stranger = createServer(visit).listen(0, '127.0.0.1')
  await once(stranger, 'listening')
  const voice = createSocket('udp4')
  const data = { active: true, port: (stranger.address() as AddressInfo).port }
  const lie = JSON.stringify({ messageType: 'VTubeStudioAPIStateBroadcast', data })
  const lying = setInterval(() => voice.send(lie, broadcastPort, '127.0.0.1'), 50)

  const session = new LiveSession(installationAt(vts.folder), () => {})
  expect(await session.connected(10_000)).toBe(true)
  expect(visit).not.toHaveBeenCalled()
  session.close()
  clearInterval(lying)
  voice.close()
  stranger.close()
  await vts.stop()
  removeData()
})

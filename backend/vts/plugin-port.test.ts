import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { cpSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test, vi } from 'vitest'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { LiveSession } from './session.ts'

// Make processes look older: another port is searched only when each had time to open its own
vi.mock('../../platform/processes.ts', async original => {
  const processes = await original<typeof import('../../platform/processes.ts')>()
  const findProcesses: typeof processes.findProcesses = async file =>
    (await processes.findProcesses(file)).map(found => ({ ...found, startedAt: found.startedAt - 60_000 }))
  return { ...processes, findProcesses }
})

test('the VTube Studio of another folder is left alone, also when it has taken the port of ours', async () => {
  const removeData = useOwnApplicationData()
  const [ours, stranger] = [await startSimulatedVts({ running: false }), await startSimulatedVts({ running: false })]
  cpSync(ours.folders.config, stranger.folders.config, { recursive: true })
  await stranger.start()
  const session = new LiveSession(installationAt(ours.folder), () => {})
  expect(await session.connected(1500)).toBe(false)

  await ours.start()
  expect(ours.port).not.toBe(stranger.port)
  expect(await session.connected(5000)).toBe(true)
  expect(stranger.requests()).toEqual([])
  session.close()
  await stranger.quit()
  await expectFoundAtOnce(ours.folder)
  await Promise.all([ours.stop(), stranger.stop()])
  removeData()
})

/** Expects a connection within 3 s: a single command waits no longer. */
async function expectFoundAtOnce(folder: string): Promise<void> {
  const session = new LiveSession(installationAt(folder), () => {})
  expect(await session.connected(3000)).toBe(true)
  session.close()
}

test('when one of two from one folder is closed, the other one is found without a broadcast', async () => {
  const removeData = useOwnApplicationData()
  const vts = await startSimulatedVts({ settings: { runsTwice: true } })
  const session = new LiveSession(installationAt(vts.folder), () => {})
  expect([await session.connected(5000), session.port]).toEqual([true, vts.port])
  await vts.start()
  const { port } = vts.second
  await vts.quit()
  await expect.poll(async () => [await session.connected(1000), session.port]).toEqual([true, port])
  session.close()
  await vts.stop()
  removeData()
})

test('a port that is missing from the saved configuration is learned from the broadcast, and other programs’ ports are ignored', async () => {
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
  await expectFoundAtOnce(vts.folder)
  clearInterval(lying)
  voice.close()
  stranger.close()
  await vts.stop()
  removeData()
})

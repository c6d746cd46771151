import { cpSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startSimulatedVts } from '../../simulators/vts/index.ts'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { installationAt } from './installation.ts'
import { LiveSession } from './session.ts'

test('the VTube Studio of another folder is left alone, also when it has taken the port of ours', async () => {
  const removeData = useOwnApplicationData()
  const [ours, stranger] = [await startSimulatedVts({ running: false }), await startSimulatedVts({ running: false })]
  cpSync(ours.folders.config, stranger.folders.config, { recursive: true })
  await stranger.start()
  const session = new LiveSession(installationAt(ours.folder), () => {})
  expect(await session.connected(1500)).toBe(false)

  await ours.start()
  expect(ours.port).toBe(stranger.port + 1)
  expect(await session.connected(5000)).toBe(true)
  expect(stranger.requests()).toEqual([])
  session.close()
  await Promise.all([ours.stop(), stranger.stop()])
  removeData()
})

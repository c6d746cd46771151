/*
 * Launches sample models through the page's request path against a simulated VTube Studio. The
 * modules under test are loaded only after the environment is set, and all rounds share one
 * simulator and one temporary data folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'

/** Sends requests of the page to the real backend program. */

const data = mkdtempSync(path.join(os.tmpdir(), 'launch-'))
let vts: SimulatedVts
let shared: typeof import('../lib/shared.ts')
let host: typeof import('../bridge/host.ts')

beforeAll(async () => {
  // Must precede the dynamic imports below; modules that read APPDATA while loading would
  // otherwise see the real user folder.
  vi.stubEnv('APPDATA', data)
  vts = await startSimulatedVts({ settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  shared = await import('../lib/shared.ts')
  host = await import('../bridge/host.ts')
  ;(await import('./models.ts')).register()
})
afterAll(async () => {
  // Stops the runtime first, while the simulator and the data folder still exist.
  await ask('stopModel', vts.folder, false)
  await vts.stop()
  rmSync(data, { recursive: true, force: true })
})

async function ask(name: string, ...args: readonly unknown[]): Promise<unknown> {
  return JSON.parse(await host.answerRequest(JSON.stringify({ id: 1, name, args }))).answer
}

test.each([true, false])('VTube Studio restarts for new models; textures as real files: %s', async areTexturesFiles => {
  shared.state.launcherSettings.plainTextureFiles = areTexturesFiles
  // Without this, the second round could also count the start of the first.
  vts.clearLists()
  // Names the positional switches, which would be unreadable as bare values.
  const [isGlobal, useSteam, useSlowMode, restartsVts] = [true, false, false, true]
  const answer = await ask('launchAllModels', vts.folder, isGlobal, useSteam, useSlowMode, restartsVts)
  expect(answer).toMatchObject({ success: true })
  expect(vts.runs().starts).toHaveLength(1)
})

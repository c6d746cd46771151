/*
 * Tests that a runtime stays guarded when its launcher dies early, when its folder can't be read,
 * and when a start at sign-in meets a data folder that fails. The tests share one simulated VTube
 * Studio with sample models and a temporary APPDATA, which the processes they spawn inherit. After
 * each test the runtime on letter O is stopped, so that the next one begins without it.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { driveExists } from '../../platform/drives.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { runtimeStatus } from '../runtime/status.ts'
import { stopRuntime } from '../runtime/stop.ts'
import { waitForLauncherEnd } from '../runtime/watchdog-stand-in.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'runtime-guard-'))
process.env.APPDATA = home
const main = fileURLToPath(new URL('../main.ts', import.meta.url))
let vts: SimulatedVts

beforeAll(async () => {
  vts = await startSimulatedVts({ running: false })
  await makeSampleModels(vts.folder)
})
afterEach(() => stopRuntime({ vtsFolder: vts.folder, letter: 'O', keepVts: true, log: () => {} }))
afterAll(async () => {
  await vts.stop()
  rmSync(home, { recursive: true, force: true })
})

const status = () => runtimeStatus('O', vts.folder)

test('a launcher that is killed before it has started the watchdog leaves the runtime guarded', async () => {
  // Plays the launcher: of this process the preparation gets nothing but the ID, in
  // LAUNCHER_PROCESS.
  const launcher = spawn('sleep', ['60'])
  const preparation = startPreparation(launcher)
  await expect.poll(() => driveExists('O')).toBe(true)
  // SIGKILL leaves the preparation no chance to clean up or to start a watchdog itself.
  preparation.kill('SIGKILL')
  expect(await status()).toMatchObject({ launcher_runtime_evidence: true, watchdog_active: false })
  launcher.kill('SIGKILL')
  await expect.poll(() => status()).toMatchObject({ watchdog_active: true })
})

test('a runtime that cannot be looked at counts as left behind', async () => {
  const folder = path.join(home, 'TavrinLauncher', 'runtime', 'Z')
  mkdirSync(path.dirname(folder), { recursive: true })
  // A link to itself makes every access fail
  symlinkSync(folder, folder)
  // With true, `runtimeWatchdog` goes on to guard the runtime; with false it would end at once.
  expect(await waitForLauncherEnd('Z')).toBe(true)
  rmSync(folder)
})

test('a start at sign-in tries again when the disk is not ready yet', async () => {
  const data = path.join(home, 'TavrinLauncher')
  const settings = { vtsFolder: vts.folder, letter: 'O', plainTextures: true }
  mkdirSync(data, { recursive: true })
  writeFileSync(path.join(data, 'runtime-autostart.json'), JSON.stringify(settings))
  renameSync(data, `${data} aside`)
  symlinkSync(data, data)
  const start = spawn(process.execPath, [main, 'runtime-autostart', '--hidden', 'true'])
  // The first attempt must have failed before the folder returns, or nothing would be tried again.
  await once(start.stderr, 'data')
  rmSync(data)
  renameSync(`${data} aside`, data)
  // The second attempt follows 1 × 5000 ms after the first, hence the longer time limit of this
  // test.
  await expect.poll(() => status()).toMatchObject({ watchdog_active: true })
}, 20_000)

function startPreparation(launcher: ChildProcess): ChildProcess {
  const items = [main, 'prepare-encrypted-runtime', '--vts', vts.folder, '--mount', 'O']
  const env = { ...process.env, LAUNCHER_PROCESS: String(launcher.pid) }
  return spawn(process.execPath, items, { env, stdio: 'ignore' })
}

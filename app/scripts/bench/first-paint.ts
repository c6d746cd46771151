import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startSimulatedVts } from '../../../simulators/vts/index.ts'
import { runMainProcess } from '../run-main.ts'
import { openBareBrowser } from './bare-browser.ts'
import { type Comparison, takeTurns } from './comparison.ts'

export async function measureFirstPaint(): Promise<readonly Comparison[]> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts()
  const { measured, floor } = await takeTurns(
    10,
    () => firstPaintOfLauncher(path.join(folder, 'launcher'), vts.folder),
    () => firstPaintOfBrowser(path.join(folder, 'browser')),
  )
  await vts.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [{ what: 'start to first paint', unit: 'ms', measured, floor, aim: { times: 1.5 } }]
}

async function firstPaintOfBrowser(folder: string): Promise<number> {
  const browser = await openBareBrowser(folder)
  await browser.close()
  return browser.firstPaint
}

/** The page's build belongs to the source tree and not to a start, so the clock begins after it. */
async function firstPaintOfLauncher(userData: string, vtsFolder: string): Promise<number> {
  const launcher = await runMainProcess({
    edition: 'global',
    items: [`--vts=${vtsFolder}`],
    environment: {
      ...process.env,
      LAUNCHER_USER_DATA: userData,
      APPDATA: path.join(userData, 'AppData'),
      HOME: path.join(userData, 'home'),
      LAUNCHER_HEADLESS: '1',
    },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const started = performance.timeOrigin + performance.now()
  const ended = once(launcher, 'exit')
  const failed = ended.then(([code]) => Promise.reject(new Error(`The launcher ended with code ${code}`)))
  failed.catch(() => {})
  await Promise.race([once(launcher, 'message'), failed])
  launcher.send({ id: 1, ask: 'evaluate', expression: timeOfFirstPaint })
  const [{ value, error }] = await once(launcher, 'message')
  if (error) throw new Error(error)
  launcher.send({ id: 2, ask: 'close' })
  await ended
  return value - started
}

const timeOfFirstPaint = `new Promise(resolve => {
  const tell = ([{ startTime }]) => resolve(performance.timeOrigin + startTime)
  new PerformanceObserver(list => tell(list.getEntries())).observe({ type: 'paint', buffered: true })
})`

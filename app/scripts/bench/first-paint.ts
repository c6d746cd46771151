import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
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
async function firstPaintOfLauncher(userData: string, vtsRoot: string): Promise<number> {
  const launcher = await startLauncher({ userData, vtsRoot })
  const painted = (await launcher.evaluate(timeOfFirstPaint)) as number
  await launcher.close()
  return painted - userOf(launcher).startedAt
}

const timeOfFirstPaint = `new Promise(resolve => {
  const tell = ([{ startTime }]) => resolve(performance.timeOrigin + startTime)
  new PerformanceObserver(list => tell(list.getEntries())).observe({ type: 'paint', buffered: true })
})`

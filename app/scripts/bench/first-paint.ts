/*
 * Compares the time until the launcher first paints with that of a bare browser showing an almost
 * empty page. Each turn starts and closes both programs anew.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
import { openBareBrowser } from './bare-browser.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

export async function measureFirstPaint(): Promise<readonly Comparison[]> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts()
  const { measured, floor } = await measureInTurns(
    10,
    () => firstPaintOfLauncher(path.join(folder, 'launcher'), vts.folder),
    () => firstPaintOfBrowser(path.join(folder, 'browser')),
  )
  await vts.stop()
  // Tries again when files are still in use, as they can be just after a browser has closed.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [{ what: 'start to first paint', unit: 'ms', measured, floor, aim: { times: 1.5 } }]
}

async function firstPaintOfBrowser(folder: string): Promise<number> {
  const browser = await openBareBrowser(folder)
  await browser.close()
  return browser.firstPaint
}

/** Measures the time until the launcher shows something, without the time to build the page. */
async function firstPaintOfLauncher(userData: string, vtsRoot: string): Promise<number> {
  const launcher = await startLauncher({ userData, vtsRoot })
  const painted = (await launcher.evaluate(timeOfFirstPaint)) as number
  await launcher.close()
  // Both are times of day in milliseconds, so they can be subtracted although they come from
  // different processes.
  return painted - userOf(launcher).startedAt
}

/**
 * The page has usually painted before this runs; `buffered` delivers those earlier entries too.
 * Adding timeOrigin turns a time since the page began into a time of day.
 */
const timeOfFirstPaint = `new Promise(resolve => {
  const tell = ([{ startTime }]) => resolve(performance.timeOrigin + startTime)
  new PerformanceObserver(list => tell(list.getEntries())).observe({ type: 'paint', buffered: true })
})`

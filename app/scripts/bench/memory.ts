import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { makeSampleModels } from '../../../simulators/models/index.ts'
import { openBareBrowser } from './bare-browser.ts'
import type { Comparison } from './comparison.ts'
import { memoryOf } from './process-tree.ts'

/** Milliseconds to wait until memory that was only needed for the start is released. */
const untilIdleMs = 15_000

/**
 * Compares the memory of the launcher with that of a bare browser. Both run at the same time, so that memory they share
 * is split equally.
 */
export async function measureMemory(): Promise<readonly Comparison[]> {
  if (process.platform !== 'linux') return []
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const browser = await openBareBrowser(folder)
  await delay(untilIdleMs)
  const measured = memoryOf(userOf(launcher).processId)
  const floor = memoryOf(browser.processId)
  await browser.close()
  await launcher.close()
  await vts.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [{ what: 'memory, idle on the models page', unit: 'MiB', measured, floor, aim: { more: 150 } }]
}

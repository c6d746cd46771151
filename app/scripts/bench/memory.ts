import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { makeSampleModels } from '../../../simulators/models/index.ts'
import { openBareBrowser } from './bare-browser.ts'
import type { Comparison } from './comparison.ts'
import { memoryOf } from './process-tree.ts'

/** In milliseconds. Until then, both still hold what their start has left over. */
const untilIdle = 15_000

/** Both run at the same time, so what they share is split between them alike. */
export async function measureMemory(): Promise<readonly Comparison[]> {
  if (process.platform !== 'linux') return []
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const browser = await openBareBrowser(folder)
  await delay(untilIdle)
  const measured = memoryOf(userOf(launcher).processId)
  const floor = memoryOf(browser.processId)
  await browser.close()
  await launcher.close()
  await vts.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [{ what: 'memory, idle on the models page', unit: 'MiB', measured, floor, aim: { more: 150 } }]
}

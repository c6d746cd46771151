import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { makeManyModels } from '../../../simulators/models/index.ts'
import { startSimulatedVts } from '../../../simulators/vts/index.ts'
import { type Comparison, measureInTurns } from './comparison.ts'
import { timeOfNode } from './node-process.ts'

const reader = path.join(import.meta.dirname, 'read-models.mjs')

/** Measures how long the page waits for a list of 1,000 models, compared with a program that only reads their files. */
export async function measureCatalogue(): Promise<readonly Comparison[]> {
  const userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts({ running: false })
  await makeManyModels(vts.folder, 1000)
  const launcher = await startLauncher({ userData, vtsRoot: vts.folder })
  // Wait until the page has shrunk all icons for its next start
  while (!(await launcher.evaluate(`modelsPage.hasScanned && JSON.stringify(localStorage).includes('iconMark')`))) {
    await delay(200)
  }
  // The scan caches nothing of models that were copied in the last seconds
  await delay(5000)
  const scan = async () => Number(await launcher.evaluate(timeOfScan))
  const firstScan = async () => {
    await rm(path.join(userData, 'AppData', 'TavrinLauncher', 'catalogue'), { recursive: true })
    return scan()
  }
  const readFiles = () => timeOfNode([reader, vts.folder, vts.folders.models])
  const later = await measureInTurns(7, scan, readFiles)
  const first = await measureInTurns(7, firstScan, readFiles)
  await launcher.close()
  await vts.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
  return [
    { what: 'catalogue of 1,000 models, first scan', unit: 'ms', ...first, aim: { times: 2 } },
    { what: 'catalogue of 1,000 models, later scan', unit: 'ms', ...later, aim: { times: 0.5 } },
  ]
}

const timeOfScan = `(async () => {
  const began = performance.now()
  await launcher.scanModelCatalog(modelsPage.vtsPath, true)
  return performance.now() - began
})()`

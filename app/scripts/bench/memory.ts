import { readdirSync, readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { makeSampleModels } from '../../../simulators/models/index.ts'
import { openBareBrowser } from './bare-browser.ts'
import type { Comparison } from './comparison.ts'

/** Both run at the same time, so what they share is split between them alike. */
export async function measureMemory(): Promise<readonly Comparison[]> {
  if (process.platform !== 'linux') return []
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const browser = await openBareBrowser(folder)
  await delay(5000)
  const measured = memoryOf(userOf(launcher).processId)
  const floor = memoryOf(browser.processId)
  await browser.close()
  await launcher.close()
  await vts.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [{ what: 'memory, idle on the models page', unit: 'MiB', measured, floor, aim: { more: 150 } }]
}

/** Mebibytes of a process and all below it; a page that several processes share counts in parts. */
function memoryOf(processId: number): number {
  const parents = new Map(runningProcesses().map(id => [id, parentOf(id)]))
  const belongs = (id: number): boolean => id === processId || (id > 1 && belongs(parents.get(id) ?? 0))
  return [...parents.keys()].filter(belongs).reduce((total, id) => total + ownMemoryOf(id), 0)
}

function runningProcesses(): number[] {
  return readdirSync('/proc').map(Number).filter(Boolean)
}

function parentOf(id: number): number {
  return Number(/^PPid:\s*(\d+)/m.exec(textOf(id, 'status'))?.[1] ?? 0)
}

function ownMemoryOf(id: number): number {
  return Number(/^Pss:\s*(\d+) kB/m.exec(textOf(id, 'smaps_rollup'))?.[1] ?? 0) / 1024
}

/** Empty for a process that has ended meanwhile. */
function textOf(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/*
 * Changes a stored setting and a stored workflow hundreds of times in the launcher's page and
 * takes two times for each change: until the page's code goes on, and until saving has finished.
 * Blocking is held against one frame of a 60 Hz screen, saving against a plain write of the state
 * file that the launcher left behind.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { type Launcher, startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { SHARED_RENDERER_STATE_FILE } from '../../lib/renderer-state.ts'
import { type Comparison, median, quantile } from './comparison.ts'

const turns = 300
/** Number of first measurements to ignore. */
const warmingTurns = 10
const frameMs = 1000 / 60

/**
 * Measures saving a change when 3 MB of workflows are stored: how long the page is blocked, and when the change is on
 * disk.
 */
export async function measureSaving(): Promise<readonly Comparison[]> {
  const userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const vts = await startSimulatedVts({ running: false })
  const launcher = await startLauncher({ userData, vtsRoot: vts.folder })
  // Must come first: it fills the store and sets the global `workflows` that the second change
  // edits.
  await launcher.evaluate(makeWorkflows)
  // `turn` is the loop variable of the script in `timesOf`. Its parity flips the setting, so that
  // no turn saves the value that is already there.
  const setting = await timesOf(launcher, 'cpStateStore.setUi("sidebarCollapsed", turn % 2 === 0)')
  const workflow = await timesOf(
    launcher,
    `{
    workflows.scripts.at(-1).steps.at(-1).startMs = turn
    cpStateStore.setWorkflowState(workflows)
  }`,
  )
  await launcher.close()
  // Needs the file that the launcher has written, so it runs before the folder is removed, and
  // after closing, so that the launcher doesn't write at the same time.
  const floor = await timeOfPlainWriting(path.join(userData, SHARED_RENDERER_STATE_FILE))
  await vts.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })

  const standstill = { unit: 'ms', floor: frameMs, aim: { times: 1 } } as const
  const onDisk = { unit: 'ms', floor, aim: { times: 2 } } as const
  return [
    { ...standstill, what: 'changed setting, slowest of a hundred', measured: quantile(setting.blocked, 0.99) },
    { ...standstill, what: 'changed workflow, slowest of a hundred', measured: quantile(workflow.blocked, 0.99) },
    { ...onDisk, what: 'changed setting, until it is on disk', measured: median(setting.onDisk) },
    { ...onDisk, what: 'changed workflow, until it is on disk', measured: median(workflow.onDisk) },
  ]
}

interface Times {
  readonly blocked: readonly number[]
  readonly onDisk: readonly number[]
}

/**
 * Puts the change as source text into a loop in the page. Both times start at the same moment, so
 * `onDisk` includes `blocked`. The loop runs from -10 to 299, and the first 10 of the 310 entries
 * are cut off afterwards.
 */
function timesOf(launcher: Launcher, change: string): Promise<Times> {
  return launcher.evaluate(`(async () => {
    const times = { blocked: [], onDisk: [] }
    for (let turn = -${warmingTurns}; turn < ${turns}; turn += 1) {
      const began = performance.now()
      ${change}
      times.blocked.push(performance.now() - began)
      await cpStateStore.save('ui')
      times.onDisk.push(performance.now() - began)
      await new Promise(resolve => setTimeout(resolve, 20))
    }
    for (const list of Object.values(times)) list.splice(0, ${warmingTurns})
    return times
  })()`) as Promise<Times>
}

/**
 * Makes 50 workflows of 100 steps with 30 numbers each. The trip through JSON gives each workflow
 * its own steps; without it all 50 would share one array, and editing the last step would change
 * every workflow.
 */
const makeWorkflows = `(async () => {
  const numbers = Object.fromEntries(Array.from({ length: 30 }, (_, index) => ['member' + index, index * 1.25]))
  const steps = Array.from({ length: 100 }, (_, index) => ({ id: 'step' + index, name: '微笑', startMs: 0, ...numbers }))
  const scripts = Array.from({ length: 50 }, (_, index) => ({ id: 'workflow' + index, steps }))
  globalThis.workflows = { scripts: JSON.parse(JSON.stringify(scripts)), activeScriptId: null, order: [], folders: [] }
  cpStateStore.setWorkflowState(workflows)
  await cpStateStore.save()
})()`

/** Measures how long it takes just to write the same file. */
async function timeOfPlainWriting(file: string): Promise<number> {
  const content = await readFile(file)
  const times: number[] = []
  for (let turn = 0; turn < turns; turn += 1) {
    const began = performance.now()
    // With `flush`, the write ends only after the data was flushed to the disk, not when it merely
    // reached the system's cache.
    await writeFile(file, content, { flush: true })
    times.push(performance.now() - began)
  }
  return median(times)
}

/*
 * Checks that the main process, the bridge and the page do not grow while a panel stays open, and
 * that elements of closed tabs can be collected. `traffic` first warms everything up, `use` takes
 * a reading, and after the long run `growthSince` compares new readings with it. Node processes
 * report through a preloaded script that writes the heap size to a file on a signal, whereas the
 * page is asked directly in a browser started with `gc` exposed. `folder` holds that script, the
 * browser wrapper and the reports, so it must exist before the launcher starts.
 */
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findBrowsers } from '../platform/shell/find-browser.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { listProcesses } from './processes.ts'

/** Duration of the traffic. `TRAFFIC_SECONDS=600` corresponds to some days with an open panel. */
const seconds = Number(process.env.TRAFFIC_SECONDS ?? 12)
/**
 * Seconds of traffic before the first reading, so that caches and objects created on first use do
 * not count as growth.
 */
const warmUp = 5
/**
 * The tolerance for heap growth, as readings differ a little even right after a collection.
 */
const mebibyte = 1024 * 1024

let folder: string
let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'live-control-'))
  vts = await startSimulatedVts()
  // NODE_OPTIONS passes on to child processes that inherit the environment, which is how the
  // bridge gets the reporter too. The reporter calls `gc`, a function that exists just with
  // `--expose-gc`.
  const env = { NODE_OPTIONS: `--expose-gc --import=${makeReporter()}`, LAUNCHER_BROWSER: makeBrowser() }
  launcher = await startLauncher({ vtsRoot: vts.folder, env })
})

afterAll(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  rmSync(folder, { recursive: true, force: true })
})

// The readings need a signal and `/proc`, and the browser wrapper is a shell script, none of which
// Windows offers. The time limit grows with the traffic: 12 seconds of it give 312.
test.skipIf(process.platform === 'win32')(
  'a panel that is open for days takes no more memory and no more handles',
  async () => {
    await traffic(warmUp)
    const before = await use()
    await traffic(seconds)
    // A process may just be answering a poll of the page. A leak stays
    await eventually(async () => growthSince(before, await use())).toEqual([])
  },
  (seconds + 300) * 1000,
)

test.skipIf(process.platform === 'win32')('nothing of a tab stays in memory when another one is opened', async () => {
  // Keeps weak references, because ordinary ones would themselves hold the elements in memory.
  // They sit on `globalThis` so that the later script can read them. The pause lets a tab draw its
  // content before the element is taken.
  await launcher.evaluate(`(async () => {
    const pause = () => new Promise(resolve => setTimeout(resolve, 300))
    await controlPanelPage.enterControlPanel()
    globalThis.left = new Map()
    for (const { dataset } of document.querySelectorAll('[data-cp-tab]')) {
      controlPanelPage._switchTab(dataset.cpTab)
      await pause()
      left.set(dataset.cpTab, new WeakRef(document.querySelector('#cp-content').firstElementChild))
    }
  })()`)
  // Requests that are still running may refer to elements of their tab
  const kept = `gc({ execution: 'async' }).then(() =>
    [...left].flatMap(([tab, element]) => element.deref()?.isConnected === false ? [tab] : []))`
  // A tab is listed if its element is still in memory but no longer in the document. A collected
  // element gives undefined and the tab opened last is still connected, so neither is listed.
  // Every attempt collects garbage anew.
  await eventually(() => launcher.evaluate(kept)).toEqual([])
})

/** Sends the requests of an open panel, a dragged item and camera, and some backend commands. */
function traffic(seconds: number): Promise<unknown> {
  // Ends when both the time is over and enough rounds are done: for 12 seconds at least 121
  // rounds, so a slow machine runs longer instead of testing less. `round % 2` switches between 0
  // and 1, which makes each move a real change. A failed answer throws, as failing requests would
  // make the memory use look better than it is.
  return launcher.evaluate(`(async () => {
    const { instanceID } = await apiService.cpLoadItem({ fileName: 'mug.png', fadeTime: 0 })
    const end = performance.now() + ${seconds * 1000}
    for (let round = 1; ; round += 1) {
      const answers = await Promise.all([
        apiService.cpGetCurrentModel(),
        apiService.cpGetHotkeys(),
        apiService.cpGetExpressionState(),
        apiService.cpGetItems(false),
        apiService.cpListBackgrounds(),
        apiService.cpGetPPState(),
        apiService.cpCoStatus(),
        apiService.cpModelStyleReapply({ reason: 'traffic' }),
        apiService.cpMoveItem({ instanceId: instanceID, positionX: round % 2, live: true }),
        apiService.cpMoveModel({ positionX: round % 2, live: true }),
        ...(round % 50 === 0 ? [apiService.cpCoListPresets()] : []),
      ])
      const failure = answers.find(({ success }) => !success)
      if (failure) throw new Error(failure.error)
      if (performance.now() > end && round > ${seconds * 10}) return
    }
  })()`)
}

/**
 * Matches readings by position, so `use` must keep its order. Heap growth of 1048575 bytes passes
 * and 1048576 is reported, while a single additional handle is already too many.
 */
function growthSince(before: readonly Use[], after: readonly Use[]): string[] {
  return after.flatMap(({ name, heap, handles }, index) => {
    const { heap: heapBefore = 0, handles: handlesBefore = 0 } = before[index] ?? {}
    return [
      ...(heap - heapBefore < mebibyte ? [] : [`${name}: ${heap - heapBefore} more bytes`]),
      ...(handles <= handlesBefore ? [] : [`${name}: ${handles} handles, ${handlesBefore} before`]),
    ]
  })
}

interface Use {
  readonly name: string
  /** Bytes after a garbage collection. */
  readonly heap: number
  /**
   * Open file descriptors for a Node process, elements in the document for the page.
   */
  readonly handles: number
}

async function use(): Promise<Use[]> {
  const running = await listProcesses()
  // The folder is part of the search because bridges of other launchers may be running on the same
  // machine.
  const bridge = running.find(({ commandLine }) =>
    ['vts-live-bridge', vts.folder].every(item => commandLine.includes(item)),
  )
  // The comma operator runs the collection first and then yields the object.
  const page = 'gc(), { heap: performance.memory.usedJSHeapSize, handles: document.querySelectorAll("*").length }'
  return [
    { name: 'main process', ...(await reportOf(userOf(launcher).processId)) },
    { name: 'bridge', ...(await reportOf(bridge?.pid ?? 0)) },
    { name: 'page', ...((await launcher.evaluate(page)) as Omit<Use, 'name'>) },
  ]
}

/** Lets every Node process of the launcher write its heap size to a file when it gets this signal. */
function makeReporter(): string {
  const file = path.join(folder, 'reporter.mjs')
  // The process id in the file name keeps the reports of several processes apart. `JSON.stringify`
  // turns the folder into a valid string literal whatever characters it contains.
  const script = `import { writeFileSync } from 'node:fs'
    process.on('SIGUSR2', () => {
      gc()
      writeFileSync(${JSON.stringify(folder)} + '/heap-' + process.pid, String(process.memoryUsage().heapUsed))
    })`
  writeFileSync(file, script)
  return file
}

async function reportOf(pid: number): Promise<Omit<Use, 'name'>> {
  const file = path.join(folder, `heap-${pid}`)
  // Removes the previous report; otherwise the wait below could end at once with the old number.
  rmSync(file, { force: true })
  process.kill(pid, 'SIGUSR2')
  // Reading throws until the file exists, and it may be empty between its creation and the
  // writing. Both cases lead to another attempt, for up to a minute.
  const heap = await vi.waitFor(() => {
    const text = readFileSync(file, 'utf8')
    expect(text).not.toBe('')
    return Number(text)
  }, 60_000)
  return { heap, handles: readdirSync(`/proc/${pid}/fd`).length }
}

/** Starts the real browser so that its page reports its exact heap size. The launcher's own flags are kept. */
function makeBrowser(): string {
  const file = path.join(folder, 'browser')
  // Each turn takes the first argument off and appends it at the end, so after the loop the order
  // is as before. `--js-flags=--x` becomes `--js-flags=--x --expose-gc`, because a later switch of
  // that name replaces the one given up front. `exec` keeps the process id, so signals from the
  // launcher reach the browser itself.
  const script = `#!/bin/sh
for item; do
  shift
  case $item in --js-flags=*) item="$item --expose-gc" ;; esac
  set -- "$@" "$item"
done
exec ${findBrowsers()[0]} --js-flags=--expose-gc --enable-precise-memory-info "$@"
`
  writeFileSync(file, script)
  chmodSync(file, 0o755)
  return file
}

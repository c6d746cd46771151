/*
 * Runs one process of the simulated program, from its start entry in the journal to its exit.
 * `main` reads the stored settings, gives way to a copy that already runs, opens the studio and
 * its control server, and then the API. The simulator file in the installation folder tells other
 * processes which ports to use.
 */
import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { startBroadcast } from './broadcast.ts'
import { Control, callControl, serveControl } from './control.ts'
import { Faults } from './faults.ts'
import { Journal } from './journal.ts'
import {
  changeSimulatorFile,
  changeWindow,
  defaultSettings,
  type RunningWindow,
  readSimulatorFile,
  type Settings,
} from './settings.ts'
import { openStudio, type Studio } from './studio.ts'

/** Runs the simulated program. The program file in the installation calls this function. */
export async function main(programFile: string, programArguments: readonly string[]): Promise<void> {
  const root = path.dirname(programFile)
  const journal = new Journal(root)
  journal.write({ kind: 'start', pid: process.pid, arguments: programArguments })
  // Set up before the rest, so that errors during the start reach the journal too. By Node's
  // default, unhandled rejections also end here.
  process.on('uncaughtException', error => {
    journal.write({ kind: 'crash', error: String(error.stack) })
    process.exit(1)
  })
  const stored = readSimulatorFile(root)
  const settings = { ...defaultSettings, ...stored.settings }
  const window = (await isRunning(stored.running?.[0])) ? 1 : 0
  // Nothing is open yet that would keep the process alive, so returning ends it.
  if (window === 1 && !settings.runsTwice) return journal.write({ kind: 'end', pid: process.pid })

  const faults = new Faults(stored.faults)
  const startedWithSteam = !programArguments.includes('-nosteam')
  const studio = openStudio({ root, settings, faults, journal, startedWithSteam })

  // `process.exit` must come last, as nothing after it would run.
  const quit = once(async () => {
    await delay(settings.quitTime)
    void studio.api.close()
    studio.saveAll()
    changeWindow(root, window, null)
    journal.write({ kind: 'end', pid: process.pid })
    process.exit()
  })
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGBREAK'] as const) process.on(signal, quit)
  setInterval(() => isOwned(root) || quit(), 2000).unref()
  setInterval(studio.backUpModel, 5 * 60_000).unref()

  const control = new Control({ root, studio, settings, faults, quit })
  const controlPort = await serveControl({ control, user: studio.user })
  const showRunning = () => {
    changeWindow(root, window, { pid: process.pid, port: studio.api.port, controlPort })
    changeSimulatorFile(root, { faults: faults.permanent })
  }
  // With a start time, the program shows up as running before its API is open. The second call
  // stores the port once the API has opened.
  if (settings.startTime > 0) showRunning()
  await openApi(studio, settings)
  showRunning()
  void stutter(studio, settings)
}

/** Stops answering now and then, as VTube Studio does while it loads textures. The longest pause comes first. */
async function stutter({ api }: Studio, settings: Settings): Promise<void> {
  let count = 0
  for (;;) {
    // A maximum of 1200 gives pauses of 1200, 600, 400 and 300 ms, then 1200 again. The setting is
    // read in each round, and 0 resets the count.
    const milliseconds = settings.maxStutterMs / (1 + (count % 4))
    if (milliseconds > 0) api.beSilent(milliseconds)
    count = milliseconds > 0 ? count + 1 : 0
    await delay(milliseconds + 5000)
  }
}

async function openApi(studio: Studio, settings: Settings): Promise<void> {
  if (settings.startTime > 0) await delay(settings.startTime)
  if (settings.silentAfterStart > 0) studio.api.beSilent(settings.silentAfterStart)
  await studio.api.followConfig()
  if (settings.broadcastPort > 0) startBroadcast(settings.broadcastPort, studio.api)
}

async function isRunning(running: RunningWindow | null | undefined): Promise<boolean> {
  if (!running) return false
  const call = { target: 'control', method: 'state', given: [] } as const
  // An entry left by a process that was killed gets no answer, and so counts as not running.
  return callControl(running.controlPort, call).then(
    () => true,
    () => false,
  )
}

/** True while the test runs that uses this installation. Another test may have taken it over. */
function isOwned(root: string): boolean {
  const { owner } = readSimulatorFile(root)
  try {
    // Signal 0 only checks that the process exists, and throws if it doesn't.
    return owner !== undefined && process.kill(owner, 0)
  } catch {
    return false
  }
}

function once(action: () => Promise<void>): () => void {
  let begun = false
  return () => {
    if (begun) return
    // Set before the action starts, so a second signal during `quitTime` changes nothing.
    begun = true
    void action()
  }
}

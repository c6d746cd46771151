import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { isAbandoned } from '../runtime/abandoned-runtime.ts'
import {
  type Autostart,
  belongsToInstallation,
  isStartWanted,
  readAutostart,
  registerAutostart,
  unregisterAutostart,
  unregisterEarlierAutostarts,
} from '../runtime/autostart.ts'
import { serveDrive } from '../runtime/drive.ts'
import { resultOf } from '../runtime/failures.ts'
import { prepareRuntime } from '../runtime/prepare.ts'
import { startOwnCommand } from '../runtime/program.ts'
import {
  allRuntimes,
  belongsToVts,
  findRuntime,
  type RuntimeRecord,
  saveRuntime,
  withRuntime,
} from '../runtime/record.ts'
import { stopRuntime } from '../runtime/stop.ts'
import { guardRuntime } from '../runtime/watchdog.ts'
import { waitForLauncherEnd } from '../runtime/watchdog-stand-in.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'

/** Serves the virtual drive in a process of its own, which `prepare-encrypted-runtime` and `launch-all` start. */
export const runtimeDrive: Command = async ({ args }) => {
  await serveDrive({ letter: args.driveLetter, session: args.text('session') })
  return null
}

export const runtimeWatchdog: Command = async ({ args, log }) => {
  if (args.flag('stand_in') && !(await waitForLauncherEnd(args.driveLetter))) return null
  await guardRuntime({
    letter: args.driveLetter,
    vtsFolder: args.vtsFolder,
    interval: args.number('watchdog_interval', defaultIntervals.interval),
    settle: args.number('watchdog_settle_seconds', defaultIntervals.settle),
    poll: args.number('watchdog_poll_seconds', defaultIntervals.poll),
    log,
  })
  return null
}

/** Default intervals of the watchdog, in seconds. */
const defaultIntervals = { interval: 60, settle: 1.5, poll: 2 }

/**
 * Has Windows start the runtime at sign-in. Stores only the arguments that this start needs, never the update token.
 */
export const runtimeRegisterAutostart: Command = ({ args }) =>
  resultOf(async () => {
    const plainTextures = !args.flag('disable_plain_textures')
    await registerAutostart({ vtsFolder: args.vtsFolder, letter: args.driveLetter, plainTextures })
    // An update or another drive letter has released the runtime, and the next sign-in may be far off
    if ((await runtimesInUse()).length === 0) await startOwnCommand('runtime-autostart', '--hidden', 'true')
    else await withRuntime(args.driveLetter, args.vtsFolder, keepAfterVts)
    return { success: true }
  })

/** Keeps a runtime that a launch has prepared when VTube Studio closes. In slow mode its files would take up the disk. */
async function keepAfterVts(runtime: RuntimeRecord): Promise<void> {
  if (runtime.mode === 'drive' && !runtime.resident) await saveRuntime({ ...runtime, resident: true })
}

export const runtimeUnregisterAutostart: Command = ({ args, log }) =>
  resultOf(async () => {
    const owner = args.text('owner_root')
    const registered = await readAutostart()
    if (!registered || (await belongsToInstallation(registered.program, owner))) await unregisterAutostart()
    if (owner !== '') await unregisterEarlierAutostarts(owner)
    const runtime = await findRuntime(args.driveLetter, args.vtsFolder)
    if (!args.flag('stop_runtime') || !runtime || !(await belongsToInstallation(runtime.program, owner)))
      return { success: true }
    const isOnAir = (await runningProgram(installationAt(runtime.vtsFolder))) !== null
    if (owner !== '' || !isOnAir) {
      const { vtsFolder, letter } = runtime
      return stopRuntime({ vtsFolder, letter, keepVts: true, isForced: owner !== '', log })
    }
    // The avatar may be on air: release the runtime only when VTube Studio closes
    await withRuntime(runtime.letter, runtime.vtsFolder, current => saveRuntime({ ...current, resident: false }))
    return { success: true }
  })

/** Prepares the runtime at sign-in. Windows starts this command with a console window, so it restarts itself hidden. */
export const runtimeAutostart: Command = async ({ args, log }) => {
  if (!args.flag('hidden')) {
    await startOwnCommand('runtime-autostart', '--hidden', 'true')
    return null
  }
  const options = { slowMode: false, confirmCleanup: false, resident: true, progress: () => {} }
  // Disks and drivers may not be ready right after sign-in, and a virus scanner may read our files
  for (let attempt = 1; attempt <= 5; attempt += 1) {
    try {
      const settings = await readAutostart()
      if (!settings || (await isOtherRuntimeInUse(settings))) break
      const { vtsFolder, letter, plainTextures } = settings
      const isStillWanted = () => isStartWanted(settings)
      const { runtime } = await prepareRuntime({ vtsFolder, letter, plainTextures, isStillWanted, ...options })
      if (runtime) await guardRuntime({ vtsFolder, letter, ...defaultIntervals, log })
      break
    } catch (error) {
      log(errorText(error))
      await delay(attempt * 5000)
    }
  }
  return null
}

/** True when the user has started another runtime since sign-in. It may be on air, so it must not be released. */
async function isOtherRuntimeInUse({ vtsFolder, letter }: Autostart): Promise<boolean> {
  for (const runtime of await runtimesInUse()) {
    const isOurs = runtime.mode === 'drive' && runtime.letter === letter && (await belongsToVts(runtime, vtsFolder))
    if (!isOurs) return true
  }
  return false
}

async function runtimesInUse(): Promise<readonly RuntimeRecord[]> {
  const runtimes = await allRuntimes()
  const areAbandoned = await Promise.all(runtimes.map(isAbandoned))
  return runtimes.filter((_runtime, index) => !areAbandoned[index])
}

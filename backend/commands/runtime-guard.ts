import { isSamePath } from '../../platform/files.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import {
  type Autostart,
  belongsTo,
  readAutostart,
  registerAutostart,
  unregisterAutostart,
} from '../runtime/autostart.ts'
import { isCutOff } from '../runtime/cut-off.ts'
import { serveDrive } from '../runtime/drive.ts'
import { resultOf } from '../runtime/failures.ts'
import { prepareRuntime } from '../runtime/prepare.ts'
import { startOwnCommand } from '../runtime/program.ts'
import { allRuntimes, findRuntime, saveRuntime, withRuntime } from '../runtime/record.ts'
import { stopRuntime } from '../runtime/stop.ts'
import { guardRuntime } from '../runtime/watchdog.ts'
import { outliveLauncher } from '../runtime/watchdog-stand-in.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'

/** The drive's own process; `prepare-encrypted-runtime` and `launch-all` start it. */
export const runtimeDrive: Command = async ({ args }) => {
  await serveDrive({ letter: args.driveLetter, session: args.text('session') })
  return null
}

export const runtimeWatchdog: Command = async ({ args, log }) => {
  if (args.flag('stand_in') && !(await outliveLauncher(args.driveLetter))) return null
  await guardRuntime({
    letter: args.driveLetter,
    vtsFolder: args.vtsFolder,
    interval: args.number('watchdog_interval', usualPace.interval),
    settle: args.number('watchdog_settle_seconds', usualPace.settle),
    poll: args.number('watchdog_poll_seconds', usualPace.poll),
    log,
  })
  return null
}

/** In seconds. */
const usualPace = { interval: 60, settle: 1.5, poll: 2 }

/** Of the many arguments only these say what to bring up; the update token is not kept anywhere. */
export const runtimeRegisterAutostart: Command = ({ args }) =>
  resultOf(async () => {
    const plainTextures = !args.flag('disable_plain_textures')
    const before = await readAutostart()
    await registerAutostart({ vtsFolder: args.vtsFolder, letter: args.driveLetter, plainTextures })
    // What waited on the old letter has given way, and the next sign-in may be far off
    const hasMoved = before && before.letter !== args.driveLetter && (await allRuntimes()).length === 0
    if (hasMoved) await startOwnCommand('runtime-autostart', '--hidden', 'true')
    return { success: true }
  })

export const runtimeUnregisterAutostart: Command = ({ args, log }) =>
  resultOf(async () => {
    const owner = args.text('owner_root')
    const registered = await readAutostart()
    if (!registered || belongsTo(registered.program, owner)) await unregisterAutostart()
    const runtime = await findRuntime(args.driveLetter, args.vtsFolder)
    if (!args.flag('stop_runtime') || !runtime || !belongsTo(runtime.program, owner)) return { success: true }
    const isOnAir = (await runningProgram(installationAt(runtime.vtsFolder))) !== null
    if (owner !== '' || !isOnAir) {
      return stopRuntime({ vtsFolder: runtime.vtsFolder, letter: runtime.letter, keepVts: true, log })
    }
    // a change of a setting must not take the avatar off the stage: the runtime ends with VTube Studio
    await withRuntime(runtime.letter, runtime.vtsFolder, current => saveRuntime({ ...current, resident: false }))
    return { success: true }
  })

/** Windows starts it in a window of its own, so it goes on in a process that has none. */
export const runtimeAutostart: Command = async ({ args, log }) => {
  if (!args.flag('hidden')) {
    await startOwnCommand('runtime-autostart', '--hidden', 'true')
    return null
  }
  const settings = await readAutostart()
  if (!settings) return null
  const { vtsFolder, letter, plainTextures } = settings
  const options = { slowMode: false, confirmCleanup: false, resident: true, progress: () => {} }
  // right after the sign-in, disks and drivers may not be there yet
  for (let attempt = 1; attempt <= 5 && !(await isAnotherUp(settings)); attempt += 1) {
    try {
      await prepareRuntime({ vtsFolder, letter, plainTextures, ...options })
      await guardRuntime({ vtsFolder, letter, ...usualPace, log })
      break
    } catch (error) {
      log(errorText(error))
      await delay(attempt * 5000)
    }
  }
  return null
}

/** Since the sign-in the user may have started models in another way; they may be on air, and must not give way. */
async function isAnotherUp({ vtsFolder, letter }: Autostart): Promise<boolean> {
  for (const runtime of await allRuntimes()) {
    const isOurs = runtime.mode === 'drive' && runtime.letter === letter && isSamePath(runtime.vtsFolder, vtsFolder)
    if (!isOurs && !(await isCutOff(runtime))) return true
  }
  return false
}

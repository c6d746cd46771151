import { errorText } from '../../shared/results.ts'
import { writeLog, writeText } from '../output.ts'
import { readCacheState } from './cache-state.ts'
import { checkpoint } from './checkpoint.ts'
import { describeProcess, inventoryOf, ownsRuntime } from './inventory.ts'
import { findMountLetter } from './mount-letter.ts'
import { type Parameters, readParameters } from './parameters.ts'
import { replaceUninstaller } from './replace-uninstaller.ts'
import { describeStop, stopAll } from './stop.ts'

/** Exit code and printed text of an action. The installer decides by the exit code. */
type Answer = readonly [exitCode: number, output: object | string]

interface Action {
  readonly run: (parameters: Parameters) => Promise<Answer>
  readonly failure: string
  readonly failureCode: number
}

/**
 * Answers calls of the installer, which finds and ends the programs of one installation before replacing it. Returns
 * the exit code. A failed action prints one line on standard error and nothing else.
 */
export async function answerInstaller(items: readonly string[]): Promise<number> {
  let parameters: Parameters
  let action: Action | undefined
  try {
    parameters = readParameters(items)
    action = actions.get(parameters.Action.toLowerCase())
    if (!action) throw new Error(`Unknown action: ${parameters.Action}`)
  } catch (error) {
    writeLog(errorText(error))
    return refused
  }
  try {
    const [exitCode, output] = await action.run(parameters)
    if (output !== '') writeText(`${typeof output === 'string' ? output : JSON.stringify(output)}\n`)
    return exitCode
  } catch (error) {
    writeLog(`${action.failure} ${errorText(error)}`)
    return action.failureCode
  }
}

const refused = 2
const inspection = { failure: 'Unable to inspect owned processes:', failureCode: 30 }

const actions: ReadonlyMap<string, Action> = new Map([
  ['check', { ...inspection, run: check }],
  ['check-runtime', { ...inspection, run: checkRuntime }],
  ['stop', { ...inspection, run: stop }],
  ['cache-state', { failure: 'Unable to inspect cache state:', failureCode: 30, run: cacheState }],
  ['checkpoint', { failure: 'Unable to checkpoint encrypted runtime:', failureCode: 50, run: saveRuntime }],
  ['resolve-mount', { ...inspection, run: resolveMount }],
  ['replace-uninstaller', { failure: 'Unable to install safe migration uninstaller:', failureCode: 40, run: replace }],
])

async function check(parameters: Parameters): Promise<Answer> {
  const found = await (await inventoryOf(parameters))()
  return [found.length > 0 ? 10 : 0, { success: true, count: found.length, processes: found.map(describeProcess) }]
}

async function checkRuntime(parameters: Parameters): Promise<Answer> {
  const found = (await (await inventoryOf(parameters))()).filter(ownsRuntime)
  const processes = found.map(describeProcess).map(({ ProcessId, Kind, Path, CreationDate }) => ({
    processId: ProcessId,
    kind: Kind,
    path: Path,
    creationDate: CreationDate,
  }))
  return [found.length > 0 ? 10 : 0, { success: true, count: found.length, processes }]
}

async function stop(parameters: Parameters): Promise<Answer> {
  const stopped = await stopAll(await inventoryOf(parameters))
  const exitCode = stopped.isUncertain ? 30 : stopped.remaining.length > 0 ? 20 : 0
  return [exitCode, describeStop(stopped)]
}

async function cacheState(parameters: Parameters): Promise<Answer> {
  const found = await readCacheState(parameters.CacheRoot)
  return [found.state === 'present' ? 10 : 0, found]
}

async function saveRuntime(parameters: Parameters): Promise<Answer> {
  const saved = await checkpoint(parameters)
  return saved.outcome === 'saved' ? [0, saved.report] : [51, saved.savedAt]
}

async function resolveMount(parameters: Parameters): Promise<Answer> {
  return [0, await findMountLetter(await inventoryOf({ ...parameters, Kinds: 'vfs' }))]
}

async function replace(parameters: Parameters): Promise<Answer> {
  return [0, await replaceUninstaller(parameters)]
}

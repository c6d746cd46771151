import path from 'node:path'
import { windowsFolder } from '../../platform/environment.ts'
import { namesOnConnectedDisk, readIfThere } from '../../platform/file-lookup.ts'
import { replaceFile } from '../../platform/files.ts'
import { listensOnPort } from '../../platform/listeners.ts'
import {
  askToClose,
  endProcess,
  findProcesses,
  isRunning,
  type ProcessIdentity,
  type RunningProcess,
  startDetached,
  waitForEnd,
} from '../../platform/processes.ts'
import { runningVts } from '../../platform/vts-search.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { refuseOutOfReach } from './out-of-reach.ts'

export interface Installation {
  readonly folder: string
  /** The path of `VTube Studio.exe`, which has this name on every system. */
  readonly program: string
  /** The path of `VTube Studio_Data/StreamingAssets`, which contains all folders below. */
  readonly assets: string
  readonly models: string
  readonly items: string
  readonly itemScenes: string
  readonly backgrounds: string
  readonly effects: string
  readonly configuration: string
}

export function installationAt(folder: string): Installation {
  const assets = path.join(folder, 'VTube Studio_Data', 'StreamingAssets')
  return {
    folder,
    program: path.join(folder, 'VTube Studio.exe'),
    assets,
    models: path.join(assets, 'Live2DModels'),
    items: path.join(assets, 'Items'),
    itemScenes: path.join(assets, 'ItemScenes'),
    backgrounds: path.join(assets, 'Backgrounds'),
    effects: path.join(assets, 'Effects'),
    configuration: path.join(assets, 'Config', 'vts_config.json'),
  }
}

/** Returns the VTube Studio that runs from exactly this folder, or null. */
export function runningProgram({ program }: Installation): Promise<RunningProcess | null> {
  return cachedProcess(program, () => findProcesses(program))
}

/** Returns a VTube Studio that runs from any folder, or null. */
export function anyRunningProgram(): Promise<RunningProcess | null> {
  return cachedProcess('any', runningVts)
}

/** Searches all processes, which takes long, only when the one found before has ended. */
async function cachedProcess(
  name: string,
  search: () => Promise<readonly RunningProcess[]>,
): Promise<RunningProcess | null> {
  const known = processCache.get(name)
  if (known && (await isRunning(known))) return known
  const [first] = await search()
  if (first) processCache.set(name, first)
  else processCache.delete(name)
  return first ?? null
}
const processCache = new Map<string, RunningProcess>()

/**
 * Starts VTube Studio unless it is running. Calls at the same moment, such as from a launch and the control panel,
 * start it once. `others` are processes from the same folder that don't count, as in a duo stream.
 */
export async function startProgram(
  installation: Installation,
  throughSteam: boolean,
  others: readonly ProcessIdentity[] = [],
): Promise<void> {
  const { restorePendingKeys } = await import('./pending-keys.ts')
  const { withFileLock } = await import('../../platform/shared-file.ts')
  await restorePendingKeys(installation.models, '', () => {})
  await withFileLock(installation.program, async () => {
    const isThere = async () =>
      (await findProcesses(installation.program)).some(({ pid }) => others.every(other => other.pid !== pid))
    if (await isThere()) return
    // Steam can't run a game twice
    await startClosed(installation, throughSteam && others.length === 0)
    // Steam takes its time, and shows an error when it is asked again meanwhile
    const deadline = Date.now() + 10_000
    while (!(await isThere()) && Date.now() < deadline) await delay(100)
  })
}

/**
 * Starts VTube Studio, through Steam only if the folder is in a Steam library: Steam would start its own copy in place
 * of any other.
 */
async function startClosed({ program, folder }: Installation, throughSteam: boolean): Promise<void> {
  const start = { folder, hasWindow: true }
  if (!throughSteam || !isSteamCopy(folder)) await startDetached(program, ['-nosteam'], start)
  else if (process.platform !== 'win32') await startDetached(program, [], start)
  else await startDetached(path.join(windowsFolder(), 'explorer.exe'), ['steam://rungameid/1325860'], start)
}

/** Closes every VTube Studio that runs from the folder. */
export async function closeAllPrograms(installation: Installation): Promise<void> {
  for (const running of await findProcesses(installation.program)) await close(running)
}

/**
 * Closes the VTube Studio that listens on the port. Returns the others from the same folder: they keep running, since
 * each may have its own viewers.
 */
export async function closeProgram(installation: Installation, port: number): Promise<readonly ProcessIdentity[]> {
  // List them before closing: another process may restart VTube Studio at once, and that one is none of the others
  const running = await findProcesses(installation.program)
  const meant = await listeningOf(running, port)
  if (meant) await close(meant)
  return running.filter(each => each !== meant)
}

/** Returns the process from the folder that listens on the port, else the first one. */
export async function programOnPort({ program }: Installation, port: number): Promise<RunningProcess | null> {
  return listeningOf(await findProcesses(program), port)
}

async function listeningOf(running: readonly RunningProcess[], port: number): Promise<RunningProcess | null> {
  const listening = await Promise.all(running.map(each => listensOnPort(each, port)))
  return running[Math.max(listening.indexOf(true), 0)] ?? null
}

/**
 * Asks VTube Studio to close, so that it saves its files. Ends its process after 30 s: while it loads a large model, it
 * can take more than 20 s to react.
 */
async function close(running: RunningProcess): Promise<void> {
  refuseOutOfReach(running)
  await askToClose(running)
  if (await waitForEnd(running, 30_000)) return
  await endProcess(running)
  await waitForEnd(running, 5000)
}

/** Returns the port that the user has set for the plugin API; VTube Studio's default when the setting can't be read. */
export async function pluginPort(installation: Installation | null): Promise<number> {
  const configuration = installation && (await readConfiguration(installation).catch(() => null))
  const port = Number(settingsIn(configuration).find(({ Key }) => Key === 'Config_APIPort')?.Value)
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : 8001
}

/**
 * `never saved`: a new installation, which writes its configuration when it first closes. `unknown`: the configuration
 * can't be read now, or VTube Studio is just writing it.
 */
export type ApiSwitch = 'on' | 'off' | 'never saved' | 'unknown'

/** Returns how VTube Studio last saved the switch of its plugin API. */
export async function apiSwitch(installation: Installation): Promise<ApiSwitch> {
  const configuration = await readConfiguration(installation).catch(() => 'unknown' as const)
  if (configuration === 'unknown') return configuration
  const value = settingsIn(configuration).find(({ Key }) => Key === 'Config_StartAPI')?.Value
  return typeof value === 'boolean' ? (value ? 'on' : 'off') : 'never saved'
}

/** Switches the plugin API on. Close VTube Studio first: it would overwrite the change. */
export async function switchApiOn(installation: Installation): Promise<void> {
  const configuration = await readConfiguration(installation)
  for (const setting of settingsIn(configuration)) if (setting.Key === 'Config_StartAPI') setting.Value = true
  await replaceFile(installation.configuration, JSON.stringify(configuration, null, 4))
}

function isSteamCopy(folder: string): boolean {
  return /[\\/]steamapps[\\/]common[\\/]/i.test(`${folder}/`)
}

/** Null when there is no configuration. Throws when it can't be read or is damaged. */
async function readConfiguration(installation: Installation): Promise<unknown> {
  const text = await readIfThere(installation.configuration)
  if (text !== null) return parseForeignJson(text)
  // Throws when the disk is not connected, so that a missing file isn't taken for a new installation
  await namesOnConnectedDisk(path.dirname(installation.configuration))
  return null
}

/** Returns all `{ Key, Value }` settings. The configuration has one list of them for each type of value. */
function settingsIn(configuration: unknown): UnknownRecord[] {
  if (!isRecord(configuration)) return []
  return Object.values(configuration).filter(Array.isArray).flat().filter(isRecord)
}

import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { windowsFolder } from '../../platform/environment.ts'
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

/** The places of one VTube Studio folder. */
export interface Installation {
  readonly folder: string
  /** `VTube Studio.exe`, also outside Windows. */
  readonly program: string
  /** `VTube Studio_Data/StreamingAssets`, where all folders below lie. */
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

/** The running program of exactly this folder, or null. */
export function runningProgram({ program }: Installation): Promise<RunningProcess | null> {
  return foundAgain(program, () => findProcesses(program))
}

/** A VTube Studio of any folder, or null. */
export function anyRunningProgram(): Promise<RunningProcess | null> {
  return foundAgain('any', runningVts)
}

/** To look through all processes takes long. As long as the one that was found runs, a look at it alone will do. */
async function foundAgain(
  name: string,
  look: () => Promise<readonly RunningProcess[]>,
): Promise<RunningProcess | null> {
  const known = found.get(name)
  if (known && (await isRunning(known))) return known
  const [first] = await look()
  if (first) found.set(name, first)
  else found.delete(name)
  return first ?? null
}
const found = new Map<string, RunningProcess>()

/**
 * A launch and the control panel may want it at the same moment: it starts once. `others`: what runs from the folder
 * beside it, as for a duo stream.
 */
export async function startProgram(
  installation: Installation,
  throughSteam: boolean,
  others: readonly ProcessIdentity[] = [],
): Promise<void> {
  const { restoreWaitingKeys } = await import('./waiting-keys.ts')
  const { whileClaimed } = await import('../../platform/shared-file.ts')
  await restoreWaitingKeys(installation.models, '', () => {})
  await whileClaimed(installation.program, async () => {
    const isThere = async () =>
      (await findProcesses(installation.program)).some(({ pid }) => others.every(other => other.pid !== pid))
    if (await isThere()) return
    // Steam runs a game only once
    await startClosed(installation, throughSteam && others.length === 0)
    // Steam takes its time, and complains when it is asked again meanwhile
    const deadline = Date.now() + 10_000
    while (!(await isThere()) && Date.now() < deadline) await delay(100)
  })
}

/** Steam knows only the copy in its own library and would start that one in place of any other. */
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

/** Closes the one that lets plugins in on the port, and gives those that stay: each may have its own viewers. */
export async function closeProgram(installation: Installation, port: number): Promise<readonly ProcessIdentity[]> {
  // Once it has closed, somebody else may have started it again already: that is none of those that stay.
  const running = await findProcesses(installation.program)
  const meant = await listeningOf(running, port)
  if (meant) await close(meant)
  return running.filter(each => each !== meant)
}

/** Of the programs that run from the folder the one that lets plugins in on the port, or any when none does. */
export async function programOnPort({ program }: Installation, port: number): Promise<RunningProcess | null> {
  return listeningOf(await findProcesses(program), port)
}

async function listeningOf(running: readonly RunningProcess[], port: number): Promise<RunningProcess | null> {
  const listening = await Promise.all(running.map(each => listensOnPort(each, port)))
  return running[Math.max(listening.indexOf(true), 0)] ?? null
}

/** Asks it first, so that it saves its files; ends it only when it has not closed after 15 s. */
async function close(running: RunningProcess): Promise<void> {
  refuseOutOfReach(running)
  await askToClose(running)
  if (await waitForEnd(running, 15_000)) return
  await endProcess(running)
  await waitForEnd(running, 5000)
}

/** The port of the plugin API that the user has set. */
export async function pluginPort(installation: Installation | null): Promise<number> {
  const settings = installation ? await readSettings(installation) : []
  const port = Number(settings.find(({ Key }) => Key === 'Config_APIPort')?.Value)
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : 8001
}

/** What VTube Studio saved last; null for a new installation, which has no configuration before its first end. */
export async function isApiSwitchedOn(installation: Installation): Promise<boolean | null> {
  const settings = await readSettings(installation)
  const value = settings.find(({ Key }) => Key === 'Config_StartAPI')?.Value
  return typeof value === 'boolean' ? value : null
}

/** VTube Studio must be closed: it would write over this. */
export async function switchApiOn(installation: Installation): Promise<void> {
  const configuration = await readConfiguration(installation)
  for (const setting of settingsIn(configuration)) if (setting.Key === 'Config_StartAPI') setting.Value = true
  await replaceFile(installation.configuration, JSON.stringify(configuration, null, 4))
}

function isSteamCopy(folder: string): boolean {
  return /[\\/]steamapps[\\/]common[\\/]/i.test(`${folder}/`)
}

async function readSettings(installation: Installation): Promise<UnknownRecord[]> {
  return settingsIn(await readConfiguration(installation).catch(() => null))
}

async function readConfiguration(installation: Installation): Promise<unknown> {
  return parseForeignJson(await readFile(installation.configuration, 'utf8'))
}

/** Lists of {Key, Value}, one for each kind of value. */
function settingsIn(configuration: unknown): UnknownRecord[] {
  if (!isRecord(configuration)) return []
  return Object.values(configuration).filter(Array.isArray).flat().filter(isRecord)
}

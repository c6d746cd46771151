import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { errorText } from '../shared/results.ts'
import { existsIfReadable, statOnConnectedDisk } from './file-lookup.ts'
import { findPrograms, type RunningProcess } from './processes.ts'
import { readMachineRegistryText, readRegistryText } from './registry.ts'

export interface FoundVts {
  readonly folder: string
  readonly method: 'running_process' | 'registry' | 'steam' | 'common_path'
}

type Log = (...parts: string[]) => void

const vtsEntries = ['VTube Studio.exe', 'VTube Studio_Data']

export function isVtsFolder(folder: string): boolean {
  return folder !== '' && vtsEntries.every(name => existsIfReadable(path.join(folder, name)))
}

/** False when VTube Studio is certainly not in this folder. True while the folder's disk is disconnected. */
export async function mayBeVtsFolder(folder: string): Promise<boolean> {
  if (folder === '') return false
  try {
    for (const name of vtsEntries) if (!(await statOnConnectedDisk(path.join(folder, name)))) return false
    return true
  } catch {
    return true
  }
}

/** Searches the usual places for VTube Studio, and returns the first one found. */
export async function searchVts(log: Log = console.error): Promise<FoundVts | null> {
  const sources: readonly [FoundVts['method'], () => string[] | Promise<string[]>][] = [
    ['running_process', () => runningVtsFolders(log)],
    ['registry', registryFolders],
    ['steam', () => steamFolders(log)],
    ['common_path', commonFolders],
  ]
  for (const [method, list] of sources) {
    const folder = (await list()).find(isVtsFolder)
    if (folder) return { folder, method }
  }
  return null
}

/** Lists the folders of all running VTube Studios. Empty when the system doesn't say. */
export async function runningVtsFolders(log: Log = console.error): Promise<string[]> {
  try {
    return (await runningVts()).map(({ program }) => path.dirname(program)).filter(isVtsFolder)
  } catch (error) {
    log('[validate-vts] running process:', errorText(error))
    return []
  }
}

/** Lists all running VTube Studios, also those that hide their path. */
export async function runningVts(): Promise<RunningProcess[]> {
  const named = await findPrograms(name => /vtube studio.*\.exe$/i.test(name))
  return named.filter(({ program }) => !path.isAbsolute(program) || isVtsFolder(path.dirname(program)))
}

function registryFolders(): string[] {
  const location = String.raw`SOFTWARE\Tavrin\VTubeStudioLocation`
  const folders = [
    readRegistryText(String.raw`SOFTWARE\Tavrin\VTubeStudio`, 'Path'),
    readRegistryText(location, 'InstallPath'),
    readRegistryText(location, 'Path'),
  ]
  return folders.filter(folder => folder !== null)
}

/** Lists where VTube Studio would be in Steam's libraries, which Steam names in one file. */
async function steamFolders(log: Log): Promise<string[]> {
  const steam =
    readMachineRegistryText(String.raw`SOFTWARE\WOW6432Node\Valve\Steam`, 'InstallPath') ??
    readMachineRegistryText(String.raw`SOFTWARE\Valve\Steam`, 'InstallPath')
  if (!steam) return []
  let libraries: string[] = []
  try {
    libraries = librariesIn(await readFile(path.join(steam, 'steamapps', 'libraryfolders.vdf'), 'utf8'))
  } catch (error) {
    log('[validate-vts] Steam检测失败:', errorText(error))
  }
  return [steam, ...libraries].map(library => path.join(library, 'steamapps', 'common', 'VTube Studio'))
}

/** Returns the paths in Steam's list of libraries, where backslashes are doubled. */
export function librariesIn(list: string): string[] {
  return [...list.matchAll(/"path"\s+"([^"]*)"/g)].map(([, folder = '']) => folder.replaceAll('\\\\', '\\'))
}

function commonFolders(): string[] {
  return [
    String.raw`C:\Program Files\VTube Studio`,
    String.raw`C:\Program Files (x86)\VTube Studio`,
    String.raw`D:\VTube Studio`,
    String.raw`E:\VTube Studio`,
    path.join(os.homedir(), 'Documents', 'VTube Studio'),
  ]
}

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { errorText } from '../shared/results.ts'
import { findPrograms, type RunningProcess } from './processes.ts'
import { readMachineRegistryText, readRegistryText } from './registry.ts'

export interface FoundVts {
  readonly folder: string
  readonly method: 'running_process' | 'registry' | 'steam' | 'common_path'
}

type Log = (...parts: string[]) => void

/** True for a folder that holds VTube Studio. */
export function isVtsFolder(folder: string): boolean {
  return folder !== '' && ['VTube Studio.exe', 'VTube Studio_Data'].every(name => existsSync(path.join(folder, name)))
}

/** Looks where VTube Studio usually is; the first hit counts. */
export async function searchVts(log: Log = () => {}): Promise<FoundVts | null> {
  const places: readonly [FoundVts['method'], () => string[] | Promise<string[]>][] = [
    ['running_process', runningVtsFolders],
    ['registry', registryFolders],
    ['steam', () => steamFolders(log)],
    ['common_path', commonFolders],
  ]
  for (const [method, list] of places) {
    const folder = (await list()).find(isVtsFolder)
    if (folder) return { folder, method }
  }
  return null
}

/** The folders of all VTube Studios that run now. */
export async function runningVtsFolders(): Promise<string[]> {
  return (await runningVts()).map(({ program }) => path.dirname(program)).filter(isVtsFolder)
}

/** Also those that do not let us see where they lie. */
export async function runningVts(): Promise<RunningProcess[]> {
  try {
    const named = await findPrograms(name => /vtube studio.*\.exe$/i.test(name))
    return named.filter(({ program }) => !path.isAbsolute(program) || isVtsFolder(path.dirname(program)))
  } catch (error) {
    console.error('[validate-vts] running process:', errorText(error))
    return []
  }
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

/** Steam spreads its programs over several libraries and lists them in one file. */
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

/** The paths in Steam's list of libraries, which doubles its backslashes. */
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

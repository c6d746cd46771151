import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { listProcesses } from '../../platform/processes.ts'
import { readMachineRegistryText } from '../../platform/registry.ts'
import { errorText } from '../shared/results.ts'
import { Registry } from './registry.ts'
import { state } from './shared.ts'

/** True for a folder that holds VTube Studio. */
export function isValidVtsPath(folder: unknown): folder is string {
  if (typeof folder !== 'string' || folder === '') return false
  return ['VTube Studio.exe', 'VTube Studio_Data'].every(name => existsSync(path.join(folder, name)))
}

/** The folder of a VTube Studio that runs now. */
export async function detectRunningVts(): Promise<string | null> {
  try {
    for (const running of await listProcesses()) {
      const program = [running.program, ...running.commandLine].find(item => /vtube studio[^\\/]*\.exe$/i.test(item))
      if (program && isValidVtsPath(path.dirname(program))) return path.dirname(program)
    }
  } catch (error) {
    console.error('[validate-vts] running process:', errorText(error))
  }
  return null
}

/** The first direct subfolder that holds VTube Studio. */
export async function findVtsInSubdirs(folder: string): Promise<string | null> {
  const entries = await readdir(folder).catch(() => [])
  return entries.map(name => path.join(folder, name)).find(isValidVtsPath) ?? null
}

export interface FoundVts {
  readonly folder: string
  readonly method: 'running_process' | 'registry' | 'steam' | 'common_path'
}

/** Looks where VTube Studio usually is; the first hit counts. */
export async function searchVts(): Promise<FoundVts | null> {
  const places: readonly [FoundVts['method'], () => Promise<readonly (string | null)[]>][] = [
    ['running_process', async () => [await detectRunningVts()]],
    ['registry', async () => registryFolders()],
    ['steam', steamFolders],
    ['common_path', async () => commonFolders()],
  ]
  for (const [method, list] of places) {
    const folder = (await list()).find(isValidVtsPath)
    if (folder) return { folder, method }
  }
  return null
}

function registryFolders(): (string | null)[] {
  const location = String.raw`SOFTWARE\Tavrin\VTubeStudioLocation`
  return [Registry.getVtsPath(), Registry.read(location, 'InstallPath'), Registry.read(location, 'Path')]
}

async function steamFolders(): Promise<string[]> {
  const steam =
    readMachineRegistryText(String.raw`SOFTWARE\WOW6432Node\Valve\Steam`, 'InstallPath') ??
    readMachineRegistryText(String.raw`SOFTWARE\Valve\Steam`, 'InstallPath')
  if (!steam) return []
  let libraries: string[] = []
  try {
    libraries = libraryFolders(await readFile(path.join(steam, 'steamapps', 'libraryfolders.vdf'), 'utf8'))
  } catch (error) {
    state.logger?.info('[validate-vts] Steam检测失败:', errorText(error))
  }
  return [steam, ...libraries].map(library => path.join(library, 'steamapps', 'common', 'VTube Studio'))
}

/** The paths in Steam's list of libraries, which doubles its backslashes. */
export function libraryFolders(text: string): string[] {
  return [...text.matchAll(/"path"\s+"([^"]*)"/g)].map(match => (match[1] ?? '').replaceAll('\\\\', '\\'))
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

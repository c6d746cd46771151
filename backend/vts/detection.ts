/*
 * Finds the folder where VTube Studio is installed by asking several sources in a fixed order and
 * checking their suggestions on the disk. The sources only propose folders; `isInstallation`
 * decides, and the first folder that passes ends the search and is returned with the name of its
 * source. Sources run one after another, so a later one is not asked once an earlier one has
 * succeeded.
 */
import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { listProcesses } from '../../platform/processes.ts'
import { readMachineRegistryText, readRegistryText } from '../../platform/registry.ts'
import { isInstallation, programFile } from './installation.ts'

export interface Detection {
  readonly folder: string
  readonly method: 'running' | 'registry' | 'steam' | 'common'
}

/** Looks for VTube Studio where it surely is first: the running program, what was chosen before, Steam, usual folders. */
export async function detectInstallation(): Promise<Detection | null> {
  for (const [method, find] of places) {
    for (const folder of await find()) if (await isInstallation(folder)) return { folder, method }
  }
  return null
}

/**
 * The order is the priority: moving a row changes which of two installations wins.
 */
const places: readonly (readonly [Detection['method'], () => Promise<readonly string[]>])[] = [
  ['running', runningFolders],
  ['registry', registeredFolders],
  ['steam', steamFolders],
  ['common', async () => commonFolders()],
]

export async function runningFolders(): Promise<string[]> {
  const running = await listProcesses()
  // Outside Windows the program may be a script, which stands behind its interpreter.
  const files = running.flatMap(({ program, commandLine }) => [program, ...commandLine.slice(0, 3)])
  // Relative paths are dropped because they would be resolved against this process's working
  // directory, not that of the listed program.
  return files.filter(file => path.basename(file) === programFile && path.isAbsolute(file)).map(path.dirname)
}

async function registeredFolders(): Promise<string[]> {
  const chosen = readRegistryText('SOFTWARE\\Tavrin\\VTubeStudio', 'Path')
  return chosen ? [chosen] : []
}

/** Steam spreads its programs over several libraries and lists them in one file. */
async function steamFolders(): Promise<string[]> {
  const roots = steamRoots()
  // Each read is caught on its own, since a single missing list would otherwise reject
  // `Promise.all` and lose the other roots too.
  const lists = await Promise.all(
    roots.map(root => readFile(path.join(root, 'steamapps', 'libraryfolders.vdf'), 'utf8').catch(() => '')),
  )
  return [...roots, ...lists.flatMap(librariesIn)].map(inLibrary)
}

function steamRoots(): string[] {
  if (process.platform !== 'win32') {
    return ['.steam/steam', '.local/share/Steam'].map(folder => path.join(os.homedir(), folder))
  }
  const keys = ['SOFTWARE\\WOW6432Node\\Valve\\Steam', 'SOFTWARE\\Valve\\Steam']
  return keys.map(key => readMachineRegistryText(key, 'InstallPath')).filter(folder => folder !== null)
}

/**
 * The list escapes backslashes, so `D:\\Games` in the file becomes `D:\Games`. The pattern takes
 * escaped pairs whole, which keeps an escaped quote from ending the path early.
 */
export function librariesIn(list: string): string[] {
  return [...list.matchAll(/"path"\s+"((?:[^"\\]|\\.)*)"/g)].map(([, folder = '']) => folder.replace(/\\(.)/g, '$1'))
}

function commonFolders(): string[] {
  if (process.platform !== 'win32') return []
  const libraries = ['Program Files (x86)\\Steam', 'Program Files\\Steam', 'SteamLibrary', 'Steam']
  const drives = [...'CDEFGHIJ'].map(letter => `${letter}:\\`)
  // Eight drives with six folders each give 48 candidates, drive by drive.
  return drives.flatMap(drive => [
    ...libraries.map(library => inLibrary(drive + library)),
    `${drive}VTube Studio`,
    `${drive}Program Files\\VTube Studio`,
  ])
}

function inLibrary(library: string): string {
  return path.join(library, 'steamapps', 'common', 'VTube Studio')
}

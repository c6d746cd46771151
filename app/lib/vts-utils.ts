import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { isVtsFolder, runningVtsFolders } from '../../platform/vts-search.ts'

/** True for a folder that holds VTube Studio. */
export function isValidVtsPath(folder: unknown): folder is string {
  return typeof folder === 'string' && isVtsFolder(folder)
}

/** The folder of a VTube Studio that runs now. */
export async function detectRunningVts(): Promise<string | null> {
  return (await runningVtsFolders())[0] ?? null
}

/** The first direct subfolder that holds VTube Studio. */
export async function findVtsInSubdirs(folder: string): Promise<string | null> {
  const entries = await readdir(folder).catch(() => [])
  return entries.map(name => path.join(folder, name)).find(isValidVtsPath) ?? null
}

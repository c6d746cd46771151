import path from 'node:path'
import { namesIfReadable } from '../../platform/file-lookup.ts'
import { isVtsFolder, runningVtsFolders } from '../../platform/vts-search.ts'
import { log } from './shared.ts'

export function isValidVtsPath(folder: unknown): folder is string {
  return typeof folder === 'string' && isVtsFolder(folder)
}

/** Returns the folder of a running VTube Studio, or null. */
export async function detectRunningVts(): Promise<string | null> {
  return (await runningVtsFolders((...parts) => log().error(...parts)))[0] ?? null
}

/** Returns the first direct subfolder that holds VTube Studio. */
export async function findVtsInSubdirs(folder: string): Promise<string | null> {
  const names = await namesIfReadable(folder)
  return names.map(name => path.join(folder, name)).find(isValidVtsPath) ?? null
}

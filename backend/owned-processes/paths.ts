import path from 'node:path'
import { realpathIfThere } from '../../platform/file-lookup.ts'

/** Returns a full path without a separator at its end; empty when the value is empty. */
export function fullPath(value: string): string {
  return value.trim() === '' ? '' : path.resolve(value)
}

/** Compares file names like Windows, which ignores letter case. */
export function isSameName(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}

/**
 * Returns the folder's path as given and its real path, since the system lists running programs by the latter. Throws
 * when the system refuses: running programs would seem to be closed.
 */
export async function namesOf(folder: string): Promise<string[]> {
  if (folder === '') return []
  return [...new Set([folder, (await realpathIfThere(folder)) ?? folder])]
}

import { realpath } from 'node:fs/promises'
import path from 'node:path'

/** A full path without separators at its end; an empty text when nothing was given. */
export function fullPath(value: string): string {
  return value.trim() === '' ? '' : path.resolve(value)
}

/** Windows takes letter case for nothing. */
export function isSameName(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}

/** The folder as it was given and as the system names it, by which running programs are listed. */
export async function namesOf(folder: string): Promise<string[]> {
  if (folder === '') return []
  return [...new Set([folder, await realpath(folder).catch(() => folder)])]
}

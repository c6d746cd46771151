import { readFile } from 'node:fs/promises'

/** The content of a JSON file that somebody else writes; null when it is missing or cannot be read. */
export async function readJsonFile(file: string): Promise<unknown> {
  try {
    return JSON.parse((await readFile(file, 'utf8')).replace(/^\uFEFF/, ''))
  } catch {
    return null
  }
}

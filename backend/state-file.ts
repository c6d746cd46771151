import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile, setAsideSync } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'

/** Reads a JSON file of the state folder; null when there is none. A damaged one is set aside before anybody saves over it. */
export async function readStateFile(name: string): Promise<unknown> {
  const file = path.join(backendStateFolder(), name)
  const text = await readFile(file, 'utf8').catch(ignoreMissing)
  if (text === null) return null
  try {
    return JSON.parse(text)
  } catch {
    setAsideSync(file)
    return null
  }
}

export async function writeStateFile(name: string, value: unknown): Promise<void> {
  await replaceFile(path.join(backendStateFolder(), name), JSON.stringify(value, null, 2))
}

/** A file that exists and cannot be read must not pass for an empty one: the next save would destroy it. */
function ignoreMissing(error: NodeJS.ErrnoException): null {
  if (error.code !== 'ENOENT') throw error
  return null
}

import { stat } from 'node:fs/promises'
import path from 'node:path'
import { entriesBelow } from '../../platform/file-lookup.ts'
import type { DigestedFile } from '../content-digest.ts'
import { sha256Of } from '../large-files.ts'

/** Returns all files of a package with their digests. Reads one file at a time, since a package can have gigabytes. */
export async function contentsOf(folder: string): Promise<readonly DigestedFile[]> {
  const entries = await entriesBelow(folder)
  const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const contents: DigestedFile[] = []
  for (const file of files.sort()) {
    const relativePath = path.relative(folder, file).split(path.sep).join('/')
    contents.push({ relativePath, sha256: await sha256Of(file), size: (await stat(file)).size })
  }
  return contents
}

import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import type { DigestedFile } from '../content-digest.ts'
import { sha256Of } from '../large-files.ts'

/** Everything in the folder of a package, read one file after the other: it may be gigabytes. */
export async function contentsOf(folder: string): Promise<readonly DigestedFile[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const contents: DigestedFile[] = []
  for (const file of files.sort()) {
    const relativePath = path.relative(folder, file).split(path.sep).join('/')
    contents.push({ relativePath, sha256: await sha256Of(file), size: (await stat(file)).size })
  }
  return contents
}

import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { ExclusiveGate } from '../shared/async/exclusive-gate.ts'
import { VersionedCache } from '../shared/async/versioned-cache.ts'

export interface DigestedFile {
  /** The path relative to the `root` of `digestFiles`, with slashes. */
  readonly relativePath: string
  readonly sha256: string
  readonly size: number
}

/**
 * Returns the digests of files and of all files in folders, sorted by path. Reads a file again only when it has
 * changed.
 */
export async function digestFiles(root: string, relativePaths: readonly string[]): Promise<readonly DigestedFile[]> {
  const files = await Promise.all(relativePaths.map(relative => filesBelow(root, relative)))
  return Promise.all(
    files
      .flat()
      .sort()
      .map(async relativePath => ({ relativePath, ...(await digestFile(path.join(root, relativePath))) })),
  )
}

/** Returns one digest for all files together. It doesn't depend on the name of their folder. */
export function digestOfAll(files: readonly DigestedFile[]): string {
  const hash = createHash('sha256')
  for (const file of files) hash.update(`${file.relativePath}\0${file.sha256}\n`)
  return hash.digest('hex')
}

async function filesBelow(root: string, relative: string): Promise<string[]> {
  const entry = await stat(path.join(root, relative))
  if (!entry.isDirectory()) return [relative]
  const names = await readdir(path.join(root, relative))
  const below = await Promise.all(names.map(name => filesBelow(root, relative ? `${relative}/${name}` : name)))
  return below.flat()
}

async function digestFile(file: string): Promise<Omit<DigestedFile, 'relativePath'>> {
  const { mtimeMs, size } = await stat(file)
  const sha256 = await digests.get(file, `${mtimeMs} ${size}`, () => {
    const queue = readQueues.reduce((shortest, other) => (other.pending < shortest.pending ? other : shortest))
    return queue.run(() => digestContent(file))
  })
  return { sha256, size }
}
const digests = new VersionedCache<string>()
/**
 * At most 16 files are read at a time: an animation can have thousands of images, and each open file takes a megabyte.
 */
const readQueues = Array.from({ length: 16 }, () => new ExclusiveGate())

async function digestContent(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const part of createReadStream(file, { highWaterMark: 1024 * 1024 })) hash.update(part)
  return hash.digest('hex')
}

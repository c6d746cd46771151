import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { ExclusiveGate } from '../shared/async/exclusive-gate.ts'
import { Remembered } from '../shared/async/remembered.ts'

export interface DigestedFile {
  /** From the folder asked about, with slashes. */
  readonly relativePath: string
  readonly sha256: string
  readonly size: number
}

/** Digests of a file, or of everything in a folder, in a fixed order. Files are read again only when they have changed. */
export async function digestFiles(root: string, relativePaths: readonly string[]): Promise<readonly DigestedFile[]> {
  const files = await Promise.all(relativePaths.map(relative => filesBelow(root, relative)))
  return Promise.all(
    files
      .flat()
      .sort()
      .map(async relativePath => ({ relativePath, ...(await digestFile(path.join(root, relativePath))) })),
  )
}

/** One digest for all files together; the same files give the same one under any folder name. */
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
    const lane = lanes.reduce((shortest, other) => (other.pending < shortest.pending ? other : shortest))
    return lane.run(() => read(file))
  })
  return { sha256, size }
}
const digests = new Remembered<string>()
/** So many files are read at a time: an animation can have thousands of pictures, and each open one takes a megabyte. */
const lanes = Array.from({ length: 16 }, () => new ExclusiveGate())

async function read(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const part of createReadStream(file, { highWaterMark: 1024 * 1024 })) hash.update(part)
  return hash.digest('hex')
}

import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { partsOf } from './files.ts'

/** Writes the digests of an installer's blocks to a file beside it, so that an update downloads only changed blocks. */
export async function writeBlockMap(installer: string): Promise<string> {
  const blocks: { size: number; sha256: string }[] = []
  for await (const bytes of partsOf(installer)) {
    const sha256 = createHash('sha256').update(bytes).digest('base64')
    blocks.push({ size: bytes.length, sha256 })
  }
  const map = JSON.stringify({ version: 1, file: path.basename(installer), blocks })
  const file = `${installer}.blockmap`
  await writeFile(file, await promisify(gzip)(map))
  return file
}

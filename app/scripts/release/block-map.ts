import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

const blockSize = 1024 * 1024

/** Writes the digests of an installer's parts beside it: who has most of them need not fetch the whole file. */
export async function writeBlockMap(installer: string): Promise<string> {
  const blocks: string[] = []
  for await (const bytes of createReadStream(installer, { highWaterMark: blockSize })) {
    blocks.push(createHash('sha256').update(bytes).digest('base64'))
  }
  const map = JSON.stringify({ version: 1, file: path.basename(installer), blockSize, blocks })
  const file = `${installer}.blockmap`
  await writeFile(file, await promisify(gzip)(map))
  return file
}

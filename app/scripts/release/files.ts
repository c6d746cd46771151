import { type SpawnOptions, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { entriesBelow, statIfThere } from '../../../platform/file-lookup.ts'
import { errorText } from '../../../shared/results.ts'
import { isProgram } from '../../lib/update/installer-file.ts'
import { ReleaseFailure } from './workshop.ts'

export async function requireFile(label: string, file: string): Promise<void> {
  if (!(await statIfThere(file))?.isFile()) throw new ReleaseFailure(`${label} 不存在：${file}`)
}

/** Finds Windows programs and libraries by their content, whatever their extension. */
export async function programsIn(folder: string): Promise<readonly string[]> {
  const entries = await entriesBelow(folder)
  const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const arePrograms = await Promise.all(files.map(isProgram))
  return files.filter((_, index) => arePrograms[index]).toSorted()
}

/** Returns the digest of a file, by default as SHA-256 in lower-case hexadecimal. */
export async function digestOf(
  file: string,
  algorithm: 'sha256' | 'sha512' = 'sha256',
  encoding: 'hex' | 'base64' = 'hex',
): Promise<string> {
  const hash = createHash(algorithm)
  for await (const bytes of partsOf(file)) hash.update(bytes)
  return hash.digest(encoding)
}

/** Reads a file in parts of 1 MB. Each part overwrites the last one in memory, since installers have hundreds. */
export async function* partsOf(file: string): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(1024 * 1024)
  const opened = await open(file)
  try {
    for (;;) {
      const { bytesRead } = await opened.read(buffer, 0, buffer.length)
      if (bytesRead === 0) return
      yield buffer.subarray(0, bytesRead)
    }
  } finally {
    await opened.close()
  }
}

/** Runs a tool that prints to the console. Throws when it fails. */
export async function runTool(program: string, items: readonly string[], options: SpawnOptions): Promise<void> {
  const child = spawn(program, items, { ...options, stdio: ['ignore', 'inherit', 'inherit'] })
  const [code] = await once(child, 'close').catch(error => {
    throw new ReleaseFailure(`${program} 启动失败：${errorText(error)}`)
  })
  if (code !== 0) throw new ReleaseFailure(`${program} 执行失败，退出代码 ${code}`)
}

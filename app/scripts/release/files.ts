import { type SpawnOptions, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { errorText } from '../../../shared/results.ts'
import { isProgram } from '../../lib/update/installer-file.ts'
import { ReleaseFailure } from './workshop.ts'

export async function requireFile(label: string, file: string): Promise<void> {
  const found = await stat(file).catch(() => null)
  if (!found?.isFile()) throw new ReleaseFailure(`${label} 不存在：${file}`)
}

/** Windows programs and libraries, whatever their names end in. */
export async function programsIn(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const arePrograms = await Promise.all(files.map(isProgram))
  return files.filter((_, index) => arePrograms[index]).toSorted()
}

/** Of the whole file, in lower-case hexadecimal unless said otherwise. */
export async function digestOf(
  file: string,
  algorithm: 'sha256' | 'sha512' = 'sha256',
  encoding: 'hex' | 'base64' = 'hex',
): Promise<string> {
  const hash = createHash(algorithm)
  for await (const bytes of partsOf(file)) hash.update(bytes)
  return hash.digest(encoding)
}

/** Parts of a megabyte, one after the other in the same memory: installers have hundreds. */
export async function* partsOf(file: string): AsyncGenerator<Buffer> {
  const memory = Buffer.allocUnsafe(1024 * 1024)
  const opened = await open(file)
  try {
    for (;;) {
      const { bytesRead } = await opened.read(memory, 0, memory.length)
      if (bytesRead === 0) return
      yield memory.subarray(0, bytesRead)
    }
  } finally {
    await opened.close()
  }
}

/** Runs a tool with its output on the console. */
export async function runTool(program: string, items: readonly string[], options: SpawnOptions): Promise<void> {
  const child = spawn(program, items, { ...options, stdio: ['ignore', 'inherit', 'inherit'] })
  const [code] = await once(child, 'close').catch(error => {
    throw new ReleaseFailure(`${program} 启动失败：${errorText(error)}`)
  })
  if (code !== 0) throw new ReleaseFailure(`${program} 执行失败，退出代码 ${code}`)
}

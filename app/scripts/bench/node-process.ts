import { spawn } from 'node:child_process'
import { once } from 'node:events'
import os from 'node:os'
import path from 'node:path'

export const backend = path.join(import.meta.dirname, '..', '..', '..', 'backend', 'main.ts')

/** Returns the milliseconds from the start of a Node process to its end. Reads its output like the launcher. */
export async function timeOfNode(items: readonly string[], environment: NodeJS.ProcessEnv = {}): Promise<number> {
  const began = performance.now()
  const child = spawn(process.execPath, items, {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, NODE_COMPILE_CACHE: path.join(os.tmpdir(), 'launcher-compile-cache'), ...environment },
  })
  child.stdout?.resume()
  const [exitCode] = await once(child, 'close')
  if (exitCode !== 0) throw new Error(`${items.join(' ')} ended with code ${exitCode}`)
  return performance.now() - began
}

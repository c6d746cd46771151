/*
 * Bundles the backend into a temporary file and times it in turns with a Node that evaluates only
 * `0`, so that the difference is the cost of the backend's own code.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { bundleProgram } from '../release/bundle.ts'
import { type Comparison, measureInTurns } from './comparison.ts'
import { timeOfNode } from './node-process.ts'

/** Measures the start of the bundled backend, which Node compiles each time. */
export async function measureBackend(): Promise<readonly Comparison[]> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const backend = path.join(folder, 'main.cjs')
  await bundleProgram('backend/main.ts', backend, 'global')
  // Node keeps compiled code in the folder that this variable names, so both sides go without it.
  const asPacked = { NODE_COMPILE_CACHE: undefined }
  const { measured, floor } = await measureInTurns(
    30,
    () => timeOfNode([backend, 'check-slow-mode'], asPacked),
    () => timeOfNode(['-e', '0'], asPacked),
  )
  await rm(folder, { recursive: true })
  return [{ what: 'backend command that answers at once', unit: 'ms', measured, floor, aim: { times: 2 } }]
}

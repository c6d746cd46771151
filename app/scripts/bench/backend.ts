import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { bundleProgram } from '../release/bundle.ts'
import { type Comparison, takeTurns } from './comparison.ts'
import { timeOfNode } from './node-process.ts'

/** The backend as a release packs it: one script, which Node compiles anew at each start. */
export async function measureBackend(): Promise<readonly Comparison[]> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const backend = path.join(folder, 'main.cjs')
  await bundleProgram('backend/main.ts', backend, 'global')
  const asPacked = { NODE_COMPILE_CACHE: undefined }
  const { measured, floor } = await takeTurns(
    30,
    () => timeOfNode([backend, 'check-slow-mode'], asPacked),
    () => timeOfNode(['-e', '0'], asPacked),
  )
  await rm(folder, { recursive: true })
  return [{ what: 'backend command that answers at once', unit: 'ms', measured, floor, aim: { times: 2 } }]
}

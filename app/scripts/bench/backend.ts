import { type Comparison, takeTurns } from './comparison.ts'
import { backend, timeOfNode } from './node-process.ts'

export async function measureBackend(): Promise<readonly Comparison[]> {
  const { measured, floor } = await takeTurns(
    30,
    () => timeOfNode([backend, 'check-slow-mode']),
    () => timeOfNode(['-e', '0']),
  )
  return [{ what: 'backend command that answers at once', unit: 'ms', measured, floor, aim: { times: 2 } }]
}

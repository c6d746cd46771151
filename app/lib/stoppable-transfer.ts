import { type Answer, failure } from '../../shared/results.ts'
import { withAbortSignal } from './live-bridge/exclusive-commands.ts'
import { invoke } from './panel-routes.ts'

/** Stops the bundle or package that is being packed or unpacked. There is at most one at a time. */

let transfer = new AbortController()

export async function runStoppable<Members extends object>(
  run: () => Promise<Answer<Members>>,
): Promise<Answer<Members>> {
  transfer = new AbortController()
  const { signal } = transfer
  const answer = await withAbortSignal(signal, run).catch(error => {
    if (!signal.aborted) throw error
    return failure(error)
  })
  if (answer.success || !signal.aborted) return answer
  // The ended command could not delete its temporary files
  await invoke('cleanup-temp')
  return { success: false, cancelled: true }
}

export async function stopTransfer(): Promise<Answer> {
  transfer.abort(new Error('Ended by the user'))
  return { success: true }
}

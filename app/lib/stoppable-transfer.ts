import { type Answer, failure } from '../../shared/results.ts'
import { endingWith } from './live-bridge/exclusive-commands.ts'
import { invoke } from './panel-routes.ts'

/** Bundles and packages can have gigabytes. One is packed or unpacked at a time, and the user can stop it. */

let transfer = new AbortController()

export async function untilStopped<Members extends object>(
  run: () => Promise<Answer<Members>>,
): Promise<Answer<Members>> {
  transfer = new AbortController()
  const { signal } = transfer
  const answer = await endingWith(signal, run).catch(error => {
    if (!signal.aborted) throw error
    return failure(error)
  })
  if (answer.success || !signal.aborted) return answer
  // A command that was ended could not clean up behind itself
  await invoke('cleanup-temp')
  return { success: false, cancelled: true }
}

export async function stopTransfer(): Promise<Answer> {
  transfer.abort(new Error('Ended by the user'))
  return { success: true }
}

import { AsyncLocalStorage } from 'node:async_hooks'
import type { CommandName } from '../../../backend/commands/index.ts'
import type { AnyAnswer, Result } from '../../../shared/results.ts'
import { textMembers } from '../../../shared/text.ts'
import type { ExclusiveCommand } from '../../bridge/events.ts'
import { sendToPage } from '../shared.ts'

/**
 * Live control and Stop have to wait while an operation has VTube Studio to itself. The page shows which backend
 * command they wait for, and the user can end a command that hangs.
 */

const exclusiveScope = new AsyncLocalStorage<true>()
let runningCommand: { readonly command: ExclusiveCommand; readonly abortController: AbortController } | null = null
let lastId = 0

export function runExclusively<Answer>(operation: () => Answer): Answer {
  return exclusiveScope.run(true, operation)
}

const otherCommandsSignal = new AsyncLocalStorage<AbortSignal>()

/** Ends the backend commands of `operation` when `signal` aborts. Exclusive operations ignore the signal. */
export function withAbortSignal<Answer>(signal: AbortSignal, operation: () => Answer): Answer {
  return otherCommandsSignal.run(signal, operation)
}

/** Runs a backend command. If it belongs to an exclusive operation, the page is told and the user can end it. */
export async function withExclusiveCommand(
  name: CommandName,
  run: (signal: AbortSignal) => Promise<AnyAnswer>,
): Promise<AnyAnswer> {
  const abortController = new AbortController()
  if (!exclusiveScope.getStore()) return run(otherCommandsSignal.getStore() ?? abortController.signal)
  lastId += 1
  const thisCommand = { command: { id: lastId, name, startedAt: Date.now() }, abortController }
  runningCommand = thisCommand
  sendToPage('exclusive-command', thisCommand.command)
  try {
    return await run(abortController.signal)
  } catch (error) {
    if (abortController.signal.aborted) return endedByUser
    throw error
  } finally {
    if (runningCommand === thisCommand) runningCommand = null
    sendToPage('exclusive-command', runningCommand?.command ?? null)
  }
}

const endedByUser: AnyAnswer = {
  success: false,
  cancelled: true,
  ...textMembers('error', { zh: '用户取消', en: 'User cancelled', ja: 'ユーザーがキャンセルしました' }),
}

/** Ends the running command if it still has this id, so that a late click can't end the next one. */
export function endExclusiveCommand(id: number): Result {
  if (runningCommand?.command.id !== id) return { success: false, code: 'COMMAND_HAS_ENDED' }
  runningCommand.abortController.abort(new Error(`Ended by the user: ${runningCommand.command.name}`))
  return { success: true }
}

import { AsyncLocalStorage } from 'node:async_hooks'
import type { CommandName } from '../../../backend/commands/index.ts'
import type { AnyAnswer, Result } from '../../../shared/results.ts'
import type { ExclusiveCommand } from '../../bridge/events.ts'
import { sendToPage } from '../shared.ts'

/**
 * While an operation has VTube Studio to itself, live control and Stop wait. The page hears which backend command it is
 * that they wait for, and the user can end one that hangs.
 */

const inside = new AsyncLocalStorage<true>()
let running: { readonly command: ExclusiveCommand; readonly ending: AbortController } | null = null
let lastId = 0

export function runExclusively<Answer>(operation: () => Answer): Answer {
  return inside.run(true, operation)
}

const endings = new AsyncLocalStorage<AbortSignal>()

/** The backend commands of an operation that holds nobody up end with the signal. */
export function endingWith<Answer>(signal: AbortSignal, operation: () => Answer): Answer {
  return endings.run(signal, operation)
}

/** Takes every backend command; one outside of an exclusive operation holds nobody up. */
export async function withExclusiveCommand(
  name: CommandName,
  run: (ending: AbortSignal) => Promise<AnyAnswer>,
): Promise<AnyAnswer> {
  const ending = new AbortController()
  if (!inside.getStore()) return run(endings.getStore() ?? ending.signal)
  lastId += 1
  const mine = { command: { id: lastId, name, startedAt: Date.now() }, ending }
  running = mine
  sendToPage('exclusive-command', mine.command)
  try {
    return await run(ending.signal)
  } catch (error) {
    if (ending.signal.aborted) return endedByUser
    throw error
  } finally {
    if (running === mine) running = null
    sendToPage('exclusive-command', running?.command ?? null)
  }
}

const endedByUser: AnyAnswer = {
  success: false,
  cancelled: true,
  error: '用户取消',
  error_en: 'User cancelled',
  error_ja: 'ユーザーがキャンセルしました',
}

/** The id keeps a late click from the next command. */
export function endExclusiveCommand(id: number): Result {
  if (running?.command.id !== id) return { success: false, code: 'COMMAND_HAS_ENDED' }
  running.ending.abort(new Error(`Ended by the user: ${running.command.name}`))
  return { success: true }
}

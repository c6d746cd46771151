import { type AnyAnswer, errorText, type Result } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { AnswerStatus } from '../downloads/web.ts'
import { failureOf } from '../vts/errors.ts'
import { ServiceFailure } from './failures.ts'

/** A command that speaks to the maker's services: whatever goes wrong there is an ordinary answer. */
export function serviceCommand<Reply extends Result>(
  run: (context: CommandContext) => Promise<Reply>,
  membersOfFailure: Readonly<Record<string, unknown>> = {},
): Command {
  return async context => {
    try {
      return printable(await run(context))
    } catch (error) {
      return { ...printable(resultOf(error)), ...membersOfFailure }
    }
  }
}

/** Downloads and disks explain themselves; for a server that offers nothing there is nothing to explain. */
function resultOf(error: unknown): Result {
  if (error instanceof ServiceFailure) return error.result
  if (error instanceof AnswerStatus) return new ServiceFailure('broken').result
  const explained = failureOf(error)
  if (!explained) throw error
  return { ...explained, message: explained.error }
}

function printable({ success, ...members }: Result): AnyAnswer {
  return { success, ...members }
}

/** What only makes things easier later must not spoil what has succeeded. */
export async function besides({ log }: CommandContext, operation: Promise<void>): Promise<void> {
  await operation.catch(error => log(errorText(error)))
}

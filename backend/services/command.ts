import { type AnyAnswer, errorText, type Result } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { failureOf } from '../failures.ts'

/** Makes a command that calls web services. Their errors become failure records with `membersOfFailure`. */
export function serviceCommand<Reply extends Result>(
  run: (context: CommandContext) => Promise<Reply>,
  membersOfFailure: Readonly<Record<string, unknown>> = {},
): Command {
  return async context => {
    try {
      return withSuccessFirst(await run(context))
    } catch (error) {
      return { ...withSuccessFirst(failedAnswer(error)), ...membersOfFailure }
    }
  }
}

/** Returns the failure record for an error of a service, a download or the disk. Throws other errors again. */
function failedAnswer(error: unknown): Result {
  const explained = failureOf(error)
  if (!explained) throw error
  return { ...explained, message: explained.error }
}

function withSuccessFirst({ success, ...members }: Result): AnyAnswer {
  return { success, ...members }
}

/** Waits for an operation that the command's result doesn't depend on, and only logs its errors. */
export async function logFailure({ log }: CommandContext, operation: Promise<void>): Promise<void> {
  await operation.catch(error => log(errorText(error)))
}

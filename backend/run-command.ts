import { errorText } from '../shared/results.ts'
import type { CommandArguments } from './arguments.ts'
import { commands, isCommand } from './commands/index.ts'
import { takeWarnings } from './notices.ts'
import { writeLog, writeProgress, writeResult } from './output.ts'

/** Returns the exit code: 0 when the command has printed its result, 1 when the reason is on standard error. */
export async function runCommand(
  name: string,
  given: () => CommandArguments | Promise<CommandArguments>,
): Promise<number> {
  if (!isCommand(name)) {
    writeLog(`Unknown command: ${name || '(none)'}`)
    return 1
  }
  try {
    const args = await given()
    const command = await commands[name]()
    const result = await command({ args, progress: writeProgress, log: writeLog })
    if (result) writeResult({ ...result, ...takeWarnings() })
    return 0
  } catch (error) {
    writeLog(errorText(error))
    return 1
  }
}

import { text } from 'node:stream/consumers'
import { argumentsFromInput } from '../shared/backend-calls.ts'
import { errorText } from '../shared/results.ts'
import { CommandArguments } from './arguments.ts'
import { commands } from './commands/index.ts'
import { takeWarnings } from './notices.ts'
import { writeLog, writeProgress, writeResult } from './output.ts'

/** Gives the exit code: 0 when the command has printed its result, 1 when the reason is on standard error. */
export async function runCommand(name: string, given: readonly string[]): Promise<number> {
  const load = Object.hasOwn(commands, name) ? commands[name] : undefined
  if (!load) {
    writeLog(`Unknown command: ${name || '(none)'}`)
    return 1
  }
  try {
    const items = given[0] === `--${argumentsFromInput}` ? await itemsFromInput() : given
    const command = await load()
    const result = await command({ args: new CommandArguments(items), progress: writeProgress, log: writeLog })
    if (result) writeResult({ ...result, ...takeWarnings() })
    return 0
  } catch (error) {
    writeLog(errorText(error))
    return 1
  }
}

/** A list that has not come whole, because its sender has gone, is none. */
async function itemsFromInput(): Promise<readonly string[]> {
  try {
    return JSON.parse(await text(process.stdin))
  } catch {
    throw new Error('The arguments have not arrived')
  }
}

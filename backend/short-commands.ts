import { createInterface } from 'node:readline'
import type { ShortCall } from '../shared/backend-calls.ts'
import { CommandArguments } from './arguments.ts'
import { takeWarnings } from './notices.ts'
import { writeEnd } from './output.ts'
import { runCommand } from './run-command.ts'

/**
 * Runs the commands that come in, one after the other, until the input closes. Warnings of one command never reach the
 * next.
 */
export async function runShortCommands(): Promise<number> {
  writeEnd(0)
  for await (const line of createInterface({ input: process.stdin })) {
    const { name, args }: ShortCall = JSON.parse(line)
    const exitCode = await runCommand(name, () => new CommandArguments(args))
    takeWarnings()
    writeEnd(exitCode)
    // Load this command's modules in advance: a click on a model waits for it
    void import('./commands/models-load.ts')
  }
  return 0
}

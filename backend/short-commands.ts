import { createInterface } from 'node:readline'
import type { ShortCall } from '../shared/backend-calls.ts'
import { CommandArguments } from './arguments.ts'
import { takeWarnings } from './notices.ts'
import { writeEnd } from './output.ts'
import { runCommand } from './run-command.ts'

/** Carries out one command after the other until its input closes. What one has left behind never reaches the next. */
export async function runShortCommands(): Promise<number> {
  writeEnd(0)
  for await (const line of createInterface({ input: process.stdin })) {
    const { name, args }: ShortCall = JSON.parse(line)
    const exitCode = await runCommand(name, () => new CommandArguments(args))
    takeWarnings()
    writeEnd(exitCode)
    // Of all commands this is the one that a click waits for: what it needs is there before it comes
    void import('./commands/models-load.ts')
  }
  return 0
}

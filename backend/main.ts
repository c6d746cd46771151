import { flushCompileCache } from 'node:module'
import { text } from 'node:stream/consumers'
import { argumentsFromInput, shortCommands } from '../shared/backend-calls.ts'
import { CommandArguments } from './arguments.ts'
import { argumentsIn } from './command-line.ts'
import { runCommand } from './run-command.ts'

// No top-level `await`: the packed program can't start with one
run(process.argv.slice(2)).then(code => {
  process.exitCode = code
})

// Save compiled code early: a process that is ended from outside would save none, and the next start would be slower
setTimeout(flushCompileCache, 3000).unref()

/** Returns the exit code. 0: the command ran to its end and printed its result. 1: the reason is on standard error. */
async function run([name = '', ...items]: readonly string[]): Promise<number> {
  if (name === 'owned-process-cleanup') return (await import('./owned-processes/index.ts')).answerInstaller(items)
  if (name === shortCommands) return (await import('./short-commands.ts')).runShortCommands()
  const isOurLauncher = items[0] === `--${argumentsFromInput}`
  return runCommand(name, isOurLauncher ? readInput : () => argumentsIn(items))
}

/** Reads the arguments from standard input. Throws when the sender ended before the record was complete. */
async function readInput(): Promise<CommandArguments> {
  const record = await text(process.stdin)
  try {
    return new CommandArguments(JSON.parse(record))
  } catch {
    throw new Error('The arguments have not arrived')
  }
}

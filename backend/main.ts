import { flushCompileCache } from 'node:module'
import { text } from 'node:stream/consumers'
import { argumentsFromInput, shortCommands } from '../shared/backend-calls.ts'
import { CommandArguments } from './arguments.ts'
import { argumentsIn } from './command-line.ts'
import { runCommand } from './run-command.ts'

// no `await` out here: a packed program cannot wait before it has begun
run(process.argv.slice(2)).then(code => {
  process.exitCode = code
})

// Who is ended from outside would leave nothing of what it has compiled, and the next one would need longer and more memory
setTimeout(flushCompileCache, 3000).unref()

/** Exit code 0: the command ran to its end and printed its result. 1: there is none, and the reason is on standard error. */
async function run([name = '', ...items]: readonly string[]): Promise<number> {
  if (name === 'owned-process-cleanup') return (await import('./owned-processes/index.ts')).answerInstaller(items)
  if (name === shortCommands) return (await import('./short-commands.ts')).runShortCommands()
  const isOurLauncher = items[0] === `--${argumentsFromInput}`
  return runCommand(name, isOurLauncher ? readInput : () => argumentsIn(items))
}

/** A record that has not come whole, because its sender has gone, is none. */
async function readInput(): Promise<CommandArguments> {
  const record = await text(process.stdin)
  try {
    return new CommandArguments(JSON.parse(record))
  } catch {
    throw new Error('The arguments have not arrived')
  }
}

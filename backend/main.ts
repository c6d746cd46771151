import { shortCommands } from '../shared/backend-calls.ts'
import { runCommand } from './run-command.ts'

// no `await` out here: a packed program cannot wait before it has begun
run(process.argv.slice(2)).then(code => {
  process.exitCode = code
})

/** Exit code 0: the command ran to its end and printed its result. 1: there is none, and the reason is on standard error. */
async function run([name = '', ...items]: readonly string[]): Promise<number> {
  if (name === 'owned-process-cleanup') return (await import('./owned-processes/index.ts')).answerInstaller(items)
  if (name === shortCommands) return (await import('./short-commands.ts')).runShortCommands()
  return runCommand(name, items)
}

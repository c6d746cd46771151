import { errorText } from '../shared/results.ts'
import { CommandArguments } from './arguments.ts'
import { commands } from './commands/index.ts'
import { takeWarnings } from './notices.ts'
import { writeLog, writeProgress, writeResult } from './output.ts'

// no `await` out here: a packed program cannot wait before it has begun
run(process.argv.slice(2)).then(code => {
  process.exitCode = code
})

/** Exit code 0: the command ran to its end and printed its result. 1: there is none, and the reason is on standard error. */
async function run([name, ...items]: readonly string[]): Promise<number> {
  if (name === 'owned-process-cleanup') return (await import('./owned-processes/index.ts')).answerInstaller(items)
  const load = name === undefined || !Object.hasOwn(commands, name) ? undefined : commands[name]
  if (!load) {
    writeLog(`Unknown command: ${name ?? '(none)'}`)
    return 1
  }
  try {
    const command = await load()
    const result = await command({ args: new CommandArguments(items), progress: writeProgress, log: writeLog })
    if (result) writeResult({ ...result, ...takeWarnings() })
    return 0
  } catch (error) {
    writeLog(errorText(error))
    return 1
  }
}

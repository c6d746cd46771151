import { errorText } from '../shared/results.ts'
import { CommandArguments } from './arguments.ts'
import { writeLog } from './output.ts'
import { serveDrive } from './runtime/drive.ts'

/** An installation has a program of its own for the drive: `--mount <letter> --session <name>`. */
const args = new CommandArguments(process.argv.slice(2))

serveDrive({ letter: args.driveLetter, session: args.text('session') }).catch(error => {
  writeLog(errorText(error))
  process.exitCode = 1
})

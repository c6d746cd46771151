import { errorText } from '../shared/results.ts'
import { argumentsIn } from './command-line.ts'
import { writeLog } from './output.ts'
import { serveDrive } from './runtime/drive.ts'

/** The program that serves the virtual drive of one installation: `--mount <letter> --session <name>`. */
const args = argumentsIn(process.argv.slice(2))

serveDrive({ letter: args.driveLetter, session: args.text('session') }).catch(error => {
  writeLog(errorText(error))
  process.exitCode = 1
})

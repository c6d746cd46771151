/*
 * Runs the release with the command-line arguments and settings from the environment, and reports
 * its result as the exit code.
 */
import { runRelease } from './release.ts'
import { workshopFrom } from './workshop.ts'

process.exitCode = await runRelease(process.argv.slice(2), workshopFrom(process.env))

import { commandLineOf, findPrograms } from '../platform/processes.ts'

/** All processes with the words that they were started with. */
export async function listProcesses() {
  const running = await findPrograms(() => true)
  return Promise.all(running.map(async found => ({ ...found, commandLine: await commandLineOf(found) })))
}

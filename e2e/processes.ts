import { commandLineOf, findPrograms } from '../platform/processes.ts'

/** Lists all processes with their command lines. */
export async function listProcesses() {
  const running = await findPrograms(() => true)
  return Promise.all(running.map(async found => ({ ...found, commandLine: await commandLineOf(found) })))
}

import { isPortTaken, listensOnPort } from '../../platform/listeners.ts'
import { findProcesses } from '../../platform/processes.ts'
import { runningVts } from '../../platform/vts-search.ts'
import { ConnectionLost } from './errors.ts'
import { type Installation, pluginPort } from './installation.ts'

/** Of several VTube Studios each takes the next port that is free. */
const furthest = 10

/** Where this folder's program lets plugins in. One of another folder may have come first and taken the port of both. */
export async function ownPort(installation: Installation | null): Promise<number> {
  const configured = await pluginPort(installation)
  const running = installation ? (await runningVts()).length : 0
  if (!installation || running === 0) return configured
  const own = await findProcesses(installation.program)
  if (running <= own.length) return configured
  for (let port = configured; port < configured + furthest; port += 1) {
    // A program that starts again will take a free one: its neighbour on the next is another
    if (!(await isPortTaken(port))) return port
    for (const program of own) if (await listensOnPort(program, port)) return port
  }
  throw new ConnectionLost(`Port ${configured} belongs to another VTube Studio`)
}

import { isPortTaken, listensOnPort } from '../../platform/listeners.ts'
import { findProcesses, type ProcessIdentity } from '../../platform/processes.ts'
import { runningVts } from '../../platform/vts-search.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { broadcastPort } from './broadcast.ts'
import { ConnectionLost } from './errors.ts'
import { type Installation, pluginPort, runningProgram } from './installation.ts'

/** Of several VTube Studios each takes the next port that is free. */
const furthest = 10

/** Where this folder's program lets plugins in. One of another folder may have come first and taken the port of both. */
export async function ownPort(installation: Installation | null): Promise<number> {
  const configured = await pluginPort(installation)
  const known = installation && (await runningProgram(installation))
  if (!installation || (known && (await listensOnPort(known, configured)))) return configured
  const running = (await runningVts()).length
  if (running === 0) return configured
  const own = await findProcesses(installation.program)
  if (running <= own.length) return configured
  for (let port = configured; port < configured + furthest; port += 1) {
    // A program that starts again will take a free one: its neighbour on the next is another
    if (!(await isPortTaken(port))) return port
    for (const program of own) if (await listensOnPort(program, port)) return port
  }
  throw new ConnectionLost(`Port ${configured} belongs to another VTube Studio`)
}

/**
 * For when nobody has answered there for a while: the user may have changed the port since VTube Studio saved its
 * configuration, or have closed one of two that ran from this folder. Null while nobody lets us in elsewhere.
 */
export async function otherPort(installation: Installation): Promise<number | null> {
  const configured = await pluginPort(installation)
  const own = await findProcesses(installation.program)
  // One that is still starting has yet to open its port
  if (own.some(({ startedAt }) => Date.now() - startedAt < 30_000)) return null
  const ports = await Promise.all(own.map(program => portNear(configured, program)))
  const silent = own[ports.indexOf(null)]
  if (silent) return broadcastPort(silent)
  const [port = configured] = ports
  if (port === configured) return null
  // Ours may just be starting again
  await delay(2000)
  return (await findProcesses(installation.program)).length > own.length ? null : port
}

async function portNear(configured: number, program: ProcessIdentity): Promise<number | null> {
  for (let port = configured; port < configured + furthest; port += 1) {
    if (await listensOnPort(program, port)) return port
  }
  return null
}

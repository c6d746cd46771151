import { isPortTaken, listensOnPort } from '../../platform/listeners.ts'
import { findProcesses, type ProcessIdentity } from '../../platform/processes.ts'
import { runningVts } from '../../platform/vts-search.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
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
  const latest = (await findOn(configured, own)) ? null : await latestPort(own)
  if (latest !== null) return latest
  if (running <= own.length) return configured
  for (let port = configured; port < configured + furthest; port += 1) {
    // A program that starts again will take a free one: its neighbour on the next is another
    if (!(await isPortTaken(port))) return port
    const program = await findOn(port, own)
    if (program) return remember(program, port)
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
  if (silent) {
    const heard = await broadcastPort(silent)
    return heard === null ? null : remember(silent, heard)
  }
  const [[program], [port]] = [own, ports]
  if (!program || !port || port === configured) return null
  // Ours may just be starting again
  await delay(2000)
  return (await findProcesses(installation.program)).length > own.length ? null : remember(program, port)
}

const storedIn = 'vts_port.json'

/**
 * A connection for one command has no time for such a search, and a neighbour that showed the way may have gone since: it
 * begins where this very program was found last.
 */
async function remember({ pid, startedAt }: ProcessIdentity, port: number): Promise<number> {
  await writeStateFile(storedIn, { pid, startedAt, port })
  return port
}

async function latestPort(own: readonly ProcessIdentity[]): Promise<number | null> {
  const latest = await readStateFile(storedIn)
  if (!isRecord(latest)) return null
  const program = own.find(({ pid, startedAt }) => pid === latest.pid && startedAt === latest.startedAt)
  const port = Number(latest.port)
  return program && (await listensOnPort(program, port)) ? port : null
}

async function findOn(port: number, programs: readonly ProcessIdentity[]): Promise<ProcessIdentity | null> {
  for (const program of programs) if (await listensOnPort(program, port)) return program
  return null
}

async function portNear(configured: number, program: ProcessIdentity): Promise<number | null> {
  for (let port = configured; port < configured + furthest; port += 1) {
    if (await listensOnPort(program, port)) return port
  }
  return null
}

import { isPortTaken, listensOnPort } from '../../platform/listeners.ts'
import { findProcesses, type ProcessIdentity } from '../../platform/processes.ts'
import { runningVts } from '../../platform/vts-search.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { broadcastPort } from './broadcast.ts'
import { ConnectionLost } from './errors.ts'
import { type Installation, pluginPort, runningProgram } from './installation.ts'

/** When several VTube Studios run, each takes the next free port. The search covers this many ports. */
const searchedPorts = 10

/**
 * Returns the port of the VTube Studio from this folder. If one from another folder uses the configured port, the next
 * ports are searched.
 */
export async function ownPort(installation: Installation | null): Promise<number> {
  const configured = await pluginPort(installation)
  const known = installation && (await runningProgram(installation))
  if (!installation || (known && (await listensOnPort(known, configured)))) return configured
  const running = (await runningVts().catch(() => [])).length
  if (running === 0) return configured
  const own = await findProcesses(installation.program)
  const latest = (await findOn(configured, own)) ? null : await latestPort(own)
  if (latest !== null) return latest
  if (running <= own.length) return configured
  for (let port = configured; port < configured + searchedPorts; port += 1) {
    // A free port ends the search: a restarting VTube Studio will take it, and the one on the next port is another
    if (!(await isPortTaken(port))) return port
    const program = await findOn(port, own)
    if (program) return storePort(program, port)
  }
  throw new ConnectionLost(`Port ${configured} belongs to another VTube Studio`)
}

/**
 * Searches for another port after several failed attempts. The user may have changed the port since VTube Studio saved
 * its configuration, or have closed one of two VTube Studios from this folder. Null when none is found.
 */
export async function otherPort(installation: Installation): Promise<number | null> {
  const configured = await pluginPort(installation)
  const own = await findProcesses(installation.program)
  // A VTube Studio that is just starting has not opened its port yet
  if (own.some(({ startedAt }) => Date.now() - startedAt < 30_000)) return null
  const ports = await Promise.all(own.map(program => portNear(configured, program)))
  const silent = own[ports.indexOf(null)]
  if (silent) {
    const announcedPort = await broadcastPort(silent)
    return announcedPort === null ? null : storePort(silent, announcedPort)
  }
  const [[program], [port]] = [own, ports]
  if (!program || !port || port === configured) return null
  // VTube Studio may just be restarting
  await delay(2000)
  return (await findProcesses(installation.program)).length > own.length ? null : storePort(program, port)
}

const storedIn = 'vts_port.json'

/** Stores the port of a VTube Studio process. A command with a short connection has no time to search for it. */
async function storePort({ pid, startedAt }: ProcessIdentity, port: number): Promise<number> {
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
  for (let port = configured; port < configured + searchedPorts; port += 1) {
    if (await listensOnPort(program, port)) return port
  }
  return null
}

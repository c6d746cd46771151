import { findPrograms, identityOf, type ProcessIdentity, type RunningProcess } from './processes.ts'

/** Who listens, as the system knows it: what a listener says about itself may be a lie. */

/** The process of this user that listens at a local address, or null. */
export async function listenerAt(address: string): Promise<ProcessIdentity | null> {
  const pid = (await sockets()).processAt(address)
  return pid === null ? null : identityOf(pid)
}

/** The program that listens on a TCP port of this computer, or null. */
export async function listenerOnPort(port: number): Promise<RunningProcess | null> {
  const pids = (await sockets()).processesOnPort(port)
  return (await findPrograms((_, pid) => pids.includes(pid)))[0] ?? null
}

export async function listensOnPort({ pid }: ProcessIdentity, port: number): Promise<boolean> {
  return (await sockets()).processesOnPort(port).includes(pid)
}

function sockets() {
  return process.platform === 'win32' ? import('./windows-sockets.ts') : import('./linux-sockets.ts')
}

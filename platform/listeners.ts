import { identityOf, type ProcessIdentity } from './processes.ts'

/** Who listens, as the system knows it: what a listener says about itself may be a lie. */

/** The process of this user that listens at a local address, or null. */
export async function listenerAt(address: string): Promise<ProcessIdentity | null> {
  const pid = (await sockets()).processAt(address)
  return pid === null ? null : identityOf(pid)
}

/** Whether anybody listens on a TCP port of this computer. */
export async function isPortTaken(port: number): Promise<boolean> {
  return (await sockets()).isPortTaken(port)
}

export async function listensOnPort({ pid }: ProcessIdentity, port: number): Promise<boolean> {
  return (await sockets()).listensOnPort(pid, port)
}

function sockets() {
  return process.platform === 'win32' ? import('./windows-sockets.ts') : import('./linux-sockets.ts')
}

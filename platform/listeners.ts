import { identityOf, type ProcessIdentity } from './processes.ts'

/**
 * Returns the process of this user that listens at a local address, or null. Asks the system, since a listener could
 * lie about itself. `busy`: it accepts no connection right now (Windows only).
 */
export async function listenerAt(address: string): Promise<ProcessIdentity | 'busy' | null> {
  const pid = (await sockets()).processAt(address)
  return typeof pid === 'number' ? identityOf(pid) : pid
}

/** True when any process listens on this TCP port of the computer. */
export async function isPortTaken(port: number): Promise<boolean> {
  return (await sockets()).isPortTaken(port)
}

export async function listensOnPort({ pid }: ProcessIdentity, port: number): Promise<boolean> {
  return (await sockets()).listensOnPort(pid, port)
}

function sockets() {
  return process.platform === 'win32' ? import('./windows-sockets.ts') : import('./linux-sockets.ts')
}

import { connect, createServer, type Socket } from 'node:net'
import { listenerAt } from './listeners.ts'
import type { ProcessIdentity } from './processes.ts'

/** A lock that one process at a time can have. The system releases it when that process ends, even after a crash. */
export interface NameLock {
  release(): Promise<void>
}

/** Null when another process has the lock. `onCall` is called whenever another process calls `callLockHolder`. */
export async function acquireNameLock(name: string, onCall: () => void = () => {}): Promise<NameLock | null> {
  // Windows may let two processes listen at one address, so ask first.
  if (process.platform === 'win32' && (await isInUse(name))) return null
  return new Promise((resolve, reject) => {
    const callers = new Set<Socket>()
    const server = createServer({ allowHalfOpen: true }, caller => {
      callers.add(caller)
      caller.on('error', () => {}).once('data', onCall)
      caller.once('close', () => callers.delete(caller))
      caller.on('end', () => caller.end()).resume()
    })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null)
      else reject(error)
    })
    const release = () =>
      new Promise<void>(done => {
        server.close(() => done())
        // Disconnect the callers: any program can connect and stay, and `close` would wait for it
        for (const caller of callers) caller.destroy()
      })
    server.listen(addressOf(name), () => resolve({ release }))
    server.unref()
  })
}

/** True when a process of this user has the lock, even if it is too busy to be identified. */
export async function isNameLocked(name: string): Promise<boolean> {
  return (await listenerAt(addressOf(name))) !== null
}

/**
 * Returns the process of this user that has the lock. Null also for a busy process: use `isNameLocked` to ask whether
 * there is one.
 */
export async function lockHolder(name: string): Promise<ProcessIdentity | null> {
  const holder = await listenerAt(addressOf(name))
  return holder === 'busy' ? null : holder
}

/** `silent`: a process has the lock but no longer reacts. */
export function callLockHolder(name: string, milliseconds: number): Promise<'answered' | 'silent' | 'gone'> {
  return new Promise(resolve => {
    const connection = connect(addressOf(name), () => connection.end('called'))
    connection.setTimeout(milliseconds, () => {
      resolve('silent')
      connection.destroy()
    })
    connection.on('error', () => resolve('gone'))
    connection.on('end', () => resolve('answered')).resume()
  })
}

/**
 * True when a process listens at the lock's address. A process that hangs still accepts a few connections, and lets any
 * others wait.
 */
function isInUse(name: string): Promise<boolean> {
  return new Promise(resolve => {
    const connection = connect(addressOf(name), () => resolve(true))
    connection.setTimeout(2000, () => {
      resolve(true)
      connection.destroy()
    })
    connection.on('error', () => resolve(false)).end()
  })
}

/** Local address without a file: a named pipe on Windows, an abstract socket elsewhere. */
function addressOf(name: string): string {
  return `${process.platform === 'win32' ? '\\\\.\\pipe\\' : '\0'}${name}`
}

import { connect, createServer } from 'node:net'
import { listenerAt } from './listeners.ts'
import type { ProcessIdentity } from './processes.ts'

/** A name that one process at a time can hold. The system frees it when that process ends, however it ends. */
export interface HeldName {
  release(): Promise<void>
}

/** Null when another process holds the name. `onCall` hears of every `callHolder`. */
export async function holdName(name: string, onCall: () => void = () => {}): Promise<HeldName | null> {
  // Windows may let two listen at one address.
  if (process.platform === 'win32' && (await isTaken(name))) return null
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, caller => {
      caller.on('error', () => {}).once('data', onCall)
      caller.on('end', () => caller.end()).resume()
    })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null)
      else reject(error)
    })
    const release = () => new Promise<void>(done => server.close(() => done()))
    server.listen(addressOf(name), () => resolve({ release }))
    server.unref()
  })
}

/** The process of this user that holds the name, or null. */
export function holderOf(name: string): Promise<ProcessIdentity | null> {
  return listenerAt(addressOf(name))
}

/** `silent`: it holds the name, but does nothing any more. */
export function callHolder(name: string, milliseconds: number): Promise<'answered' | 'silent' | 'gone'> {
  return new Promise(resolve => {
    const line = connect(addressOf(name), () => line.end('called'))
    line.setTimeout(milliseconds, () => {
      resolve('silent')
      line.destroy()
    })
    line.on('error', () => resolve('gone'))
    line.on('end', () => resolve('answered')).resume()
  })
}

/** A holder that hangs takes a few calls; whoever calls then is kept waiting. */
function isTaken(name: string): Promise<boolean> {
  return new Promise(resolve => {
    const line = connect(addressOf(name), () => resolve(true))
    line.setTimeout(2000, () => {
      resolve(true)
      line.destroy()
    })
    line.on('error', () => resolve(false)).end()
  })
}

/** Local addresses without a file: a named pipe on Windows, an abstract socket elsewhere. */
function addressOf(name: string): string {
  return `${process.platform === 'win32' ? '\\\\.\\pipe\\' : '\0'}${name}`
}

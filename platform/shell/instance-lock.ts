import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync } from 'node:fs'
import net from 'node:net'
import { delay } from '../../shared/async/time-limit.ts'
import { windowsCalls } from './windows-calls.ts'

/** Held by the one running launcher of a user-data folder; the system takes it back when the process ends. */
export interface InstanceLock {
  release(): Promise<void>
}

/** Null when another launcher holds the folder: that one has been told of this start. */
export async function acquireInstanceLock(folder: string, onSecondStart: () => void): Promise<InstanceLock | null> {
  const address = lockAddress(folder)
  for (let tries = 1; ; tries++) {
    // Asking comes first: Windows may let two listen to one name.
    if (await tellRunningLauncher(address)) return null
    const server = await listen(address, onSecondStart)
    if (server) return { release: () => new Promise(resolve => server.close(() => resolve())) }
    if (tries === 10) throw new Error('The launcher cannot tell whether it is running already')
    await delay(50)
  }
}

/** Both kinds of names vanish with their process and have no length that a deep folder could exceed. */
function lockAddress(folder: string): string {
  mkdirSync(folder, { recursive: true })
  const place = realpathSync.native(folder)
  const isWindows = process.platform === 'win32'
  const name = createHash('sha256')
    .update(isWindows ? place.toLowerCase() : place)
    .digest('hex')
    .slice(0, 24)
  return isWindows ? `\\\\.\\pipe\\launcher-${name}` : `\0launcher-${name}`
}

function tellRunningLauncher(address: string): Promise<boolean> {
  return new Promise(resolve => {
    let isThere = false
    const socket = net.connect(address, () => {
      isThere = true
      if (process.platform === 'win32') windowsCalls().letOthersComeForward()
      socket.end('started again')
    })
    socket.setTimeout(3000, () => socket.destroy())
    socket.on('error', () => {})
    socket.once('close', () => resolve(isThere))
    socket.resume()
  })
}

/** Null when somebody else was quicker. */
function listen(address: string, onSecondStart: () => void): Promise<net.Server | null> {
  return new Promise(resolve => {
    const server = net.createServer(socket => {
      socket.on('error', () => {})
      socket.once('data', onSecondStart)
    })
    server.once('error', () => resolve(null))
    server.listen(address, () => resolve(server.unref()))
  })
}

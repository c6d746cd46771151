import { createHash } from 'node:crypto'
import { connect, createServer, type Server } from 'node:net'
import { backendStateFolder } from '../../platform/folders.ts'
import { endProcess, identityOf, waitForEnd } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'

/** A name that one process at a time can hold. The system frees it when that process ends, however it ends. */
export interface Claim {
  release(): Promise<void>
}

/** Held by whoever changes what belongs to the runtime: its record, its models, the users' changes. */
export const runtimeClaim = 'runtime'
export const driveClaim = (letter: string) => `drive-${letter}`
export const watchdogClaim = (letter: string) => `watchdog-${letter}`

/** Null when another process holds the name. */
export function tryClaim(name: string): Promise<Claim | null> {
  return new Promise((resolve, reject) => {
    const server = createServer(visitor => visitor.on('error', () => {}).end(String(process.pid)))
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null)
      else reject(error)
    })
    server.listen(addressOf(name), () => resolve({ release: () => close(server) }))
    server.unref()
  })
}

export function isClaimed(name: string): Promise<boolean> {
  return new Promise(resolve => {
    const visitor = connect(addressOf(name))
    visitor.once('connect', () => {
      visitor.destroy()
      resolve(true)
    })
    visitor.once('error', () => resolve(false))
  })
}

/** Ends the process that holds the name, unless it is this one. Only the holder itself can say who it is. */
export async function endHolder(name: string): Promise<void> {
  const pid = await new Promise<number>(resolve => {
    let answer = ''
    const visitor = connect(addressOf(name)).setEncoding('utf8')
    visitor.setTimeout(5000, () => visitor.destroy())
    visitor.on('data', text => (answer += text)).on('error', () => {})
    visitor.on('close', () => resolve(Number(answer)))
  })
  const holder = pid > 0 && pid !== process.pid ? await identityOf(pid) : null
  if (!holder) return
  await endProcess(holder)
  await waitForEnd(holder, 5000)
}

/** Runs an operation while no other process runs one under the same name; waits for its turn. */
export async function withClaim<Result>(name: string, operation: () => Promise<Result>): Promise<Result> {
  let claim = await tryClaim(name)
  while (!claim) {
    await delay(50)
    claim = await tryClaim(name)
  }
  try {
    return await operation()
  } finally {
    await claim.release()
  }
}

function close(server: Server): Promise<void> {
  return new Promise(resolve => server.close(() => resolve()))
}

/** Local addresses without a file: a named pipe on Windows, an abstract socket elsewhere. Each state folder has its own. */
function addressOf(name: string): string {
  const owner = createHash('sha256').update(backendStateFolder()).digest('hex').slice(0, 16)
  return `${process.platform === 'win32' ? '\\\\.\\pipe\\' : '\0'}quorel-${owner}-${name}`
}

import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { ExclusiveGate } from '../shared/async/exclusive-gate.ts'
import { delay } from '../shared/async/time-limit.ts'
import { readIfThere, replaceFileIf, versionOf } from './files.ts'
import { backendStateFolder } from './folders.ts'

export interface FileChange<Result> {
  /** Null leaves the file as it is. */
  readonly content: string | Uint8Array | null
  readonly result: Result
  /** Runs when the new content is in its place, before anybody else may change it. */
  readonly afterwards?: () => Promise<void>
}

/**
 * The one way to change a file that other processes change too: nobody else of ours changes it between the look at its
 * content, null when there is none, and the new content. A program that knows nothing of this, such as VTube Studio, is
 * not written over either: the change is then made again from what that program has written.
 */
export function changeSharedFile<Result>(
  file: string,
  change: (content: string | null) => FileChange<Result> | Promise<FileChange<Result>>,
): Promise<Result> {
  return whileClaimed(file, async () => {
    for (let attempt = 1; attempt <= 20; attempt += 1) {
      const version = await versionOf(file)
      const { content, result, afterwards } = await change(await readIfThere(file))
      if (content === null) return result
      if (!(await replaceFileIf(file, content, async () => (await versionOf(file)) === version))) continue
      await afterwards?.()
      return result
    }
    throw new Error(`Another program writes ${path.basename(file)} all the time`)
  })
}

/** Runs an operation while no other one has claimed the same file or folder, in this process or another of ours. */
export function whileClaimed<Result>(place: string, operation: () => Promise<Result>): Promise<Result> {
  const name = claimName(place)
  const gate = gates.get(name) ?? new ExclusiveGate()
  gates.set(name, gate)
  const run = gate.run(async () => {
    const release = await claim(name, place)
    try {
      return await operation()
    } finally {
      release()
    }
  })
  return run.finally(() => {
    if (gate.pending === 0) gates.delete(name)
  })
}
/** In one process the order of the calls counts. */
const gates = new Map<string, ExclusiveGate>()

/** For what may last: gives null at once while somebody else has the claim. */
export async function unlessClaimed<Result>(place: string, operation: () => Promise<Result>): Promise<Result | null> {
  const release = tryClaim(claimName(place))
  if (!release) return null
  try {
    return await operation()
  } finally {
    release()
  }
}

/** Far longer than any change takes: who still holds the file then has been stopped in the middle. */
const longestWait = 15_000

async function claim(name: string, place: string): Promise<() => void> {
  const deadline = Date.now() + longestWait
  for (;;) {
    const release = tryClaim(name)
    if (release) return release
    if (Date.now() > deadline) throw new Error(`Another process does not let go of ${path.basename(place)}`)
    await delay(5)
  }
}

/**
 * Of all that Node offers on every system, only SQLite locks a file so that the system itself frees it when the process
 * ends, however it ends. The database stays empty.
 */
function tryClaim(name: string): (() => void) | null {
  const folder = path.join(backendStateFolder(), 'claims')
  mkdirSync(folder, { recursive: true })
  const database = new DatabaseSync(path.join(folder, name), { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return () => database.close()
  } catch (error) {
    database.close()
    // the low byte tells the kind of error
    const kind = Number((error as { readonly errcode?: number }).errcode) & 0xff
    if (kind === sqliteFull) throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' })
    if (kind !== sqliteBusy) throw error
    return null
  }
}
const sqliteBusy = 5
const sqliteFull = 13

function claimName(place: string): string {
  const resolved = path.resolve(place)
  const name = process.platform === 'win32' ? resolved.toLowerCase() : resolved
  return createHash('sha256').update(name).digest('hex').slice(0, 24)
}

import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { ExclusiveGate } from '../shared/async/exclusive-gate.ts'
import { delay } from '../shared/async/time-limit.ts'
import { readIfThere, versionOf } from './file-lookup.ts'
import { replaceFileIf } from './files.ts'
import { backendStateFolder } from './folders.ts'

export interface FileChange<Result> {
  /** The new content of the file. Null leaves the file as it is. */
  readonly content: string | Uint8Array | null
  readonly result: Result
  /** Runs when the new content is on disk, right before it takes the file's place. */
  readonly beforehand?: () => Promise<void>
  /** Runs when the new content is in place, before another process may change the file. */
  readonly afterwards?: () => Promise<void>
}

/**
 * The only way to change a file that several processes change. `change` gets the current content, null when there is no
 * file, and no other process of ours can change the file until the new content is in place. If a program that knows
 * nothing of this, such as VTube Studio, writes the file meanwhile, `change` is called again with that program's
 * content.
 */
export function changeSharedFile<Result>(
  file: string,
  change: (content: string | null) => FileChange<Result> | Promise<FileChange<Result>>,
): Promise<Result> {
  return withFileLock(file, async () => {
    for (let attempt = 1; attempt <= 20; attempt += 1) {
      const version = await versionOf(file)
      const { content, result, beforehand, afterwards } = await change(await readIfThere(file))
      if (content === null) return result
      const isUnchanged = async () => {
        await beforehand?.()
        return (await versionOf(file)) === version
      }
      if (!(await replaceFileIf(file, content, isUnchanged))) continue
      await afterwards?.()
      return result
    }
    throw new Error(`Another program writes ${path.basename(file)} all the time`)
  })
}

/**
 * Runs an operation while no other operation has locked the same file or folder, in this process or another one of
 * ours.
 */
export function withFileLock<Result>(target: string, operation: () => Promise<Result>): Promise<Result> {
  const name = lockFileName(target)
  const gate = gates.get(name) ?? new ExclusiveGate()
  gates.set(name, gate)
  const run = gate.run(async () => {
    const release = await waitForLock(name, target)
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
/** Keeps the operations of this process in the order of their calls. */
const gates = new Map<string, ExclusiveGate>()

/** Runs an operation that may take long. Returns null at once when the file or folder is already locked. */
export async function unlessLocked<Result>(target: string, operation: () => Promise<Result>): Promise<Result | null> {
  const release = tryLock(lockFileName(target))
  if (!release) return null
  try {
    return await operation()
  } finally {
    release()
  }
}

/** Far longer than any change takes: a process that still has the lock then has been paused in the middle. */
const maxWaitMs = 15_000

async function waitForLock(name: string, target: string): Promise<() => void> {
  const deadline = Date.now() + maxWaitMs
  for (;;) {
    const release = tryLock(name)
    if (release) return release
    if (Date.now() > deadline) throw new Error(`Another process does not let go of ${path.basename(target)}`)
    await delay(5)
  }
}

/**
 * Locks an empty SQLite database. Of everything that Node offers on every system, only this lock is released by the
 * system when the process ends, even after a crash.
 */
function tryLock(name: string): (() => void) | null {
  const folder = path.join(backendStateFolder(), 'claims')
  mkdirSync(folder, { recursive: true })
  const database = new DatabaseSync(path.join(folder, name), { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return () => database.close()
  } catch (error) {
    database.close()
    // the low byte of SQLite's error code is the kind of error
    const kind = Number((error as { readonly errcode?: number }).errcode) & 0xff
    if (kind === sqliteFull) throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' })
    if (kind !== sqliteBusy) throw error
    return null
  }
}
const sqliteBusy = 5
const sqliteFull = 13

function lockFileName(target: string): string {
  const resolved = path.resolve(target)
  const name = process.platform === 'win32' ? resolved.toLowerCase() : resolved
  return createHash('sha256').update(name).digest('hex').slice(0, 24)
}

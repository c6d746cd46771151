import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { namesIfReadable } from '../platform/file-lookup.ts'
import { removeWithRetry, replaceFile } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'
import { identityOf, isRunning } from '../platform/processes.ts'
import { isRecord } from '../shared/records.ts'
import { readJsonFile } from './json-file.ts'

/**
 * Cleans up after processes that were ended in the middle of their work. Each temporary path is noted down with its
 * process, and `removeAbandoned` deletes those whose process is gone.
 */

/** Runs work that writes to `target`, and deletes what is left there when it ends. */
export async function withUnfinished<Result>(target: string, work: () => Promise<Result>): Promise<Result> {
  const note = path.join(notesFolder(), `${randomBytes(6).toString('hex')}.json`)
  await replaceFile(note, JSON.stringify({ place: target, owner: await identityOf(process.pid) }))
  try {
    return await work()
  } finally {
    await cleanUp(target, note)
  }
}

/** Deletes a file or folder: now, or at the next `removeAbandoned` when another program has it open. */
export function discard(target: string): Promise<void> {
  return withUnfinished(target, async () => {})
}

/** Deletes what processes left behind that were ended in the middle of their work. */
export async function removeAbandoned(): Promise<void> {
  const names = (await namesIfReadable(notesFolder())).filter(name => name.endsWith('.json'))
  for (const note of names.map(name => path.join(notesFolder(), name))) {
    const content = await readJsonFile(note)
    if (!isRecord(content) || typeof content.place !== 'string' || !isRecord(content.owner)) continue
    const owner = { pid: Number(content.owner.pid), startedAt: Number(content.owner.startedAt) }
    if (!(await isRunning(owner))) await cleanUp(content.place, note)
  }
}

/**
 * Deletes a path and its note. When another program holds the path, both stay for the next time, and nothing is thrown.
 */
async function cleanUp(target: string, note: string): Promise<void> {
  await removeWithRetry(target).then(
    () => rm(note, { force: true }),
    () => {},
  )
}

function notesFolder(): string {
  return path.join(backendStateFolder(), 'unfinished')
}

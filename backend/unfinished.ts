import { randomBytes } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { removePatiently, replaceFile } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'
import { identityOf, isRunning } from '../platform/processes.ts'
import { isRecord } from '../shared/records.ts'
import { readJsonFile } from './json-file.ts'

/**
 * Files and folders that exist only while somebody works on them. A process that is ended in the middle cannot clean up
 * behind itself, so each of them is noted down with its process, and whoever comes next removes what has no owner.
 */

/** Runs work that fills the place. When it ends, whatever is left there is removed. */
export async function withUnfinished<Result>(place: string, work: () => Promise<Result>): Promise<Result> {
  const note = path.join(notes(), `${randomBytes(6).toString('hex')}.json`)
  await replaceFile(note, JSON.stringify({ place, owner: await identityOf(process.pid) }))
  try {
    return await work()
  } finally {
    await cleanUp(place, note)
  }
}

/** Removes what nobody needs any more: now, or the next time when somebody still has it open. */
export function discard(place: string): Promise<void> {
  return withUnfinished(place, async () => {})
}

/** Removes what processes left behind that were ended in the middle of their work. */
export async function removeAbandoned(): Promise<void> {
  const names = (await readdir(notes()).catch(() => [])).filter(name => name.endsWith('.json'))
  for (const note of names.map(name => path.join(notes(), name))) {
    const content = await readJsonFile(note)
    if (!isRecord(content) || typeof content.place !== 'string' || !isRecord(content.owner)) continue
    const owner = { pid: Number(content.owner.pid), startedAt: Number(content.owner.startedAt) }
    if (!(await isRunning(owner))) await cleanUp(content.place, note)
  }
}

/** What another program holds open keeps its note, for the next time. That is no reason for anybody's work to fail. */
async function cleanUp(place: string, note: string): Promise<void> {
  await removePatiently(place).then(
    () => rm(note, { force: true }),
    () => {},
  )
}

function notes(): string {
  return path.join(backendStateFolder(), 'unfinished')
}

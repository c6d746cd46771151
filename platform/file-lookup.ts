import { type Dirent, existsSync, readdirSync, type Stats, statSync } from 'node:fs'
import { lstat, open, readdir, readFile, readlink, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'

/*
 * A file that can't be read is not the same as a missing one. Functions named `…IfThere` and `…In` return null or
 * nothing only when the system says that there is no such file, and throw when it refuses access. Functions named
 * `…IfReadable` return null or nothing in both cases: use them only where the caller then neither deletes, forgets,
 * overwrites nor claims anything. For a disconnected disk, the system also says that there is no such file: call
 * `isDeleted` before you forget a file or its settings, or use a function named `…OnConnectedDisk`, which throws then.
 */

/** Returns a file's text, or null when there is no such file. */
export function readIfThere(file: string): Promise<string | null> {
  return unlessMissing(() => readFile(file, 'utf8'), null)
}

/** Describes a file or folder, and follows links. Null when there is no such file. */
export function statIfThere(file: string): Promise<Stats | null> {
  return unlessMissing(() => stat(file), null)
}

/** Describes a link itself, not its target. Null when there is no such file. */
export function lstatIfThere(file: string): Promise<Stats | null> {
  return unlessMissing(() => lstat(file), null)
}

/**
 * Returns the path with all links resolved. Null when there is no such file. Windows can't resolve paths on some disks,
 * such as RAM disks and encrypted volumes: then the path is returned unchanged.
 */
export function realpathIfThere(target: string): Promise<string | null> {
  const resolve = () =>
    realpath(target).catch(error => {
      if (error.code === 'EISDIR') return target
      throw error
    })
  return unlessMissing(resolve, null)
}

/** Lists the names in a folder. Empty when there is no such folder. */
export function namesIn(folder: string): Promise<readonly string[]> {
  return unlessMissing(() => readdir(folder), [])
}

/** Lists a folder's entries with their types. Empty when there is no such folder. */
export function entriesIn(folder: string): Promise<readonly Dirent[]> {
  return unlessMissing(() => readdir(folder, { withFileTypes: true }), [])
}

/** Like `namesIn`, but throws when the folder's disk is disconnected. */
export function namesOnConnectedDisk(folder: string): Promise<readonly string[]> {
  return unlessDeleted(folder, () => readdir(folder))
}

/** Like `entriesIn`, but throws when the folder's disk is disconnected. */
export function entriesOnConnectedDisk(folder: string): Promise<readonly Dirent[]> {
  return unlessDeleted(folder, () => readdir(folder, { withFileTypes: true }))
}

/** Like `statIfThere`, but throws when the file's disk is disconnected. */
export async function statOnConnectedDisk(file: string): Promise<Stats | null> {
  const entry = await statIfThere(file)
  const folder = path.dirname(file)
  // Only list the folder when it is missing, too: it can hold thousands of files
  if (!entry && !(await statIfThere(folder))) await namesOnConnectedDisk(folder)
  return entry
}

async function unlessDeleted<Found>(folder: string, list: () => Promise<readonly Found[]>): Promise<readonly Found[]> {
  try {
    return await untilAllowed(list)
  } catch (error) {
    if (isMissing(error) && (await isDeletedWithParent(folder))) return []
    throw error
  }
}

/** True when a folder or one of its parent folders was deleted. */
async function isDeletedWithParent(folder: string): Promise<boolean> {
  const parent = path.dirname(folder)
  return parent !== folder && ((await isDeleted(folder)) || isDeletedWithParent(parent))
}

/** Returns the target of a link. Null when the path is no link or doesn't exist. */
export async function linkTarget(file: string): Promise<string | null> {
  const entry = await lstatIfThere(file)
  return entry?.isSymbolicLink() ? unlessMissing(() => readlink(file), null) : null
}

/** Lists everything below a folder. Throws when there is no such folder. */
export function entriesBelow(folder: string): Promise<readonly Dirent[]> {
  return untilAllowed(() => readdir(folder, { recursive: true, withFileTypes: true }))
}

/** Throws when the system can't say whether a file exists. */
export function isThereSync(file: string): boolean {
  return unlessMissingSync(() => statSync(file), null) !== null
}

export function namesInSync(folder: string): readonly string[] {
  return unlessMissingSync(() => readdirSync(folder), [])
}

export function entriesInSync(folder: string): readonly Dirent[] {
  return unlessMissingSync(() => readdirSync(folder, { withFileTypes: true }), [])
}

/** True only when the parent folder could be listed and lacks the name: a file on a disconnected disk isn't deleted. */
export async function isDeleted(file: string): Promise<boolean> {
  try {
    const names = await untilAllowed(() => readdir(path.dirname(file)))
    return !names.some(name => name.toLowerCase() === path.basename(file).toLowerCase())
  } catch {
    return false
  }
}

export function statIfReadable(file: string): Promise<Stats | null> {
  return stat(file).catch(() => null)
}

export function lstatIfReadable(file: string): Promise<Stats | null> {
  return lstat(file).catch(() => null)
}

/**
 * Resolves all links. Returns the path unchanged when that fails, but first retries a refusal: a folder would not be
 * recognised by its other path.
 */
export function realpathIfReadable(target: string): Promise<string> {
  return untilAllowed(() => realpath(target)).catch(() => target)
}

export function namesIfReadable(folder: string): Promise<readonly string[]> {
  return readdir(folder).catch(() => [])
}

export function entriesIfReadable(folder: string): Promise<readonly Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => [])
}

/** False also when the system can't say whether a file exists. */
export function existsIfReadable(file: string): boolean {
  return existsSync(file)
}

/** Returns `none` when the system says that there is no such file or folder. */
async function unlessMissing<Found, None>(access: () => Promise<Found>, none: None): Promise<Found | None> {
  try {
    return await untilAllowed(access)
  } catch (error) {
    if (isMissing(error)) return none
    throw error
  }
}

/** Retries for a second: Windows refuses access while another process replaces a file or a virus scanner reads it. */
async function untilAllowed<Found>(access: () => Promise<Found>): Promise<Found> {
  const startedAt = Date.now()
  for (;;) {
    try {
      return await access()
    } catch (error) {
      if (!mayRetry(error, startedAt)) throw error
      await delay(20)
    }
  }
}

/**
 * True if another attempt may succeed. Once a path was refused for a whole second, it gets no second attempt for 10 s,
 * so that a file without permissions doesn't slow down every listing.
 */
function mayRetry(error: unknown, startedAt: number): boolean {
  if (!isRefusal(error)) return false
  const { path: refusedPath = '' } = error as NodeJS.ErrnoException
  const now = Date.now()
  if (now < (refusedUntil.get(refusedPath) ?? 0)) return false
  refusedUntil.delete(refusedPath)
  if (now - startedAt <= maxRefusalMs) return true
  if (refusedPath) refusedUntil.set(refusedPath, now + refusalCacheMs)
  return false
}
/** Times until which a refused path gets no second attempt, by path. */
const refusedUntil = new Map<string, number>()
const refusalCacheMs = 10_000

function unlessMissingSync<Found, None>(access: () => Found, none: None): Found | None {
  try {
    return untilAllowedSync(access)
  } catch (error) {
    if (isMissing(error)) return none
    throw error
  }
}

/**
 * Retries for a second when Windows refuses access, for example while a virus scanner reads a new file. Blocks the
 * thread meanwhile.
 */
export function untilAllowedSync<Found>(access: () => Found): Found {
  const startedAt = Date.now()
  for (;;) {
    try {
      return access()
    } catch (error) {
      if (!mayRetry(error, startedAt)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}
const maxRefusalMs = 1000

/** True when an error says that there is no such file or folder. Any other error says nothing about that. */
export function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/** Returns a text that changes whenever a program writes the file. Empty when there is no such file. */
export async function versionOf(file: string): Promise<string> {
  const entry = await unlessMissing(() => stat(file, { bigint: true }), null)
  return entry ? `${entry.mtimeNs} ${entry.size} ${entry.ino}` : ''
}

/** True when the system refuses access to a file that exists. */
export function isRefusal(error: unknown): boolean {
  return ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/** Reads the first bytes of a file, which identify its type. A shorter file is padded with zeros. */
export async function firstBytesOf(file: string, length: number): Promise<Buffer> {
  const opened = await open(file)
  try {
    return (await opened.read(Buffer.alloc(length), 0, length, 0)).buffer
  } finally {
    await opened.close()
  }
}

import { createHash, randomBytes } from 'node:crypto'
import { copyFileSync, linkSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { cp, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'
import { isRefusal, isThereSync, statIfReadable } from './file-lookup.ts'

/** Long content may come in parts, which are requested one at a time. */
type FileContent = string | Uint8Array | Iterable<Uint8Array>

/** Replaces a whole file. After a crash it has either the old content or the new, never a half-written one. */
export async function replaceFile(file: string, content: FileContent): Promise<void> {
  await replaceFileIf(file, content, async () => true)
}

/** Like `replaceFile`, but calls `isWanted` right before the file is replaced. False when the old content stays. */
export async function replaceFileIf(
  file: string,
  content: FileContent,
  isWanted: () => Promise<boolean>,
): Promise<boolean> {
  await mkdir(path.dirname(file), { recursive: true })
  const aside = temporaryName(file)
  let isDone = false
  try {
    await writeFile(aside, content, { flush: true })
    if (await isWanted()) {
      await renameWithRetry(aside, file)
      isDone = true
    }
    return isDone
  } finally {
    if (!isDone) await rm(aside, { force: true })
  }
}

/** Like `replaceFile`, but blocks the thread. Only for the few callers that can't wait for a promise. */
export function replaceFileSync(file: string, content: string | Uint8Array, aside = temporaryName(file)): void {
  mkdirSync(path.dirname(file), { recursive: true })
  try {
    writeFileSync(aside, content, { flush: true })
    renameSyncWithRetry(aside, file)
  } catch (error) {
    rmSync(aside, { force: true })
    throw error
  }
}

/** Keeps a damaged file under another name before it is replaced. Null when there is no file. */
export function setAsideSync(file: string): string | null {
  if (!isThereSync(file)) return null
  const aside = `${file}.corrupt.bak`
  keepAsSync(file, aside)
  return aside
}

/**
 * Gives a file a second name, which replaces any other file of that name. That needs no disk space, unless the disk has
 * no hard links: then the file is copied.
 */
export function keepAsSync(file: string, name: string): void {
  const aside = temporaryName(name)
  try {
    try {
      linkSync(file, aside)
    } catch {
      copyFileSync(file, aside)
    }
    renameSyncWithRetry(aside, name)
  } finally {
    // A rename does nothing when both names already belong to the same file
    rmSync(aside, { force: true })
  }
}

/**
 * Turns a file name from packages, requests or services into a path inside the folder. Null unless it is a plain file
 * name: separators, drives, device names and dots that lead elsewhere are refused on every system.
 */
export function insideFolder(folder: string, name: unknown): string | null {
  if (typeof name !== 'string' || !isPlainFileName(name)) return null
  return path.join(folder, name)
}

export function isPlainFileName(name: string): boolean {
  if (name === '' || name === '.' || name === '..' || name.length > 255) return false
  // biome-ignore lint/suspicious/noControlCharactersInRegex: file names with control characters are refused
  if (/[\\/:*?"<>|\u0000-\u001f]/.test(name)) return false
  if (/[. ]$/.test(name)) return false
  return !/^(con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]) *(\.|$)/i.test(name)
}

/**
 * Makes a name for our own file from an outside name. Names that leave no room for an extension are shortened; the same
 * name always gives the same result.
 */
export function ownFileName(name: string): string {
  const length = process.platform === 'win32' ? name.length : Buffer.byteLength(name)
  if (length <= maxNameLength - maxExtensionLength) return name
  const digest = createHash('sha256').update(name).digest('hex').slice(0, 16)
  return `${[...name].slice(0, 40).join('')}-${digest}`
}
const maxNameLength = 255
/** Length of an extension such as `.cache.bak.tmp_1234567_0123abcd`. */
const maxExtensionLength = 31

/** True when the path is inside the folder or is the folder itself. Doesn't resolve links. */
export function isInside(folder: string, file: string): boolean {
  const relativePath = path.relative(path.resolve(folder), path.resolve(file))
  return (
    relativePath === '' ||
    (relativePath !== '..' && !relativePath.startsWith(`..${path.sep}`) && !path.isAbsolute(relativePath))
  )
}

/** True when both paths are the same. Ignores letter case where the system does. */
export function isSamePath(one: string, other: string): boolean {
  return path.relative(one, other) === ''
}

function temporaryName(file: string): string {
  return `${file}.tmp_${process.pid}_${randomBytes(4).toString('hex')}`
}

/** True for a temporary file, which is left behind when its writer is killed. */
export function isTemporaryName(name: string): boolean {
  return /\.tmp_\d+_[0-9a-f]{8}$/.test(name)
}

/**
 * Renames a file or folder. Retries while Windows refuses because another program, such as a virus scanner, has it
 * open.
 */
export async function renameWithRetry(from: string, to: string): Promise<void> {
  const began = Date.now()
  for (;;) {
    try {
      return await rename(from, to)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EXDEV') return moveToOtherDisk(from, to)
      if (!isRefusal(error) || Date.now() - began > (await maxRetryMsFor(from))) throw error
      await delay(40)
    }
  }
}

/** The target can be on another disk: users with many models move folders of VTube Studio there and leave a link. */
async function moveToOtherDisk(from: string, to: string): Promise<void> {
  const aside = temporaryName(to)
  try {
    await cp(from, aside, { recursive: true })
    await renameWithRetry(aside, to)
  } finally {
    await removeWithRetry(aside).catch(() => {})
  }
  await removeWithRetry(from)
}

/**
 * Deletes a file, or a folder with its content, if it exists. Retries while Windows refuses because a program has it
 * open.
 */
export function removeWithRetry(target: string): Promise<void> {
  return rm(target, { recursive: true, force: true, maxRetries: 7, retryDelay: 100 })
}

/** Milliseconds for which a rename is retried. Folders need longer, since virus scanners read them file by file. */
async function maxRetryMsFor(target: string): Promise<number> {
  const entry = await statIfReadable(target)
  return entry?.isDirectory() ? 30_000 : 10_000
}

function renameSyncWithRetry(from: string, to: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      renameSync(from, to)
      return
    } catch (error) {
      if (!isRefusal(error) || attempt === 10) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
    }
  }
}

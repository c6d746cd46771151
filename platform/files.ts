import { createHash, randomBytes } from 'node:crypto'
import {
  copyFileSync,
  type Dirent,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import {
  cp,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'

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

/** Returns the path with all links resolved. Null when there is no such file. */
export function realpathIfThere(target: string): Promise<string | null> {
  return unlessMissing(() => realpath(target), null)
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
  if (!entry) await namesOnConnectedDisk(path.dirname(file))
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

/** Resolves all links. Returns the path unchanged when that fails. */
export function realpathIfReadable(target: string): Promise<string> {
  return realpath(target).catch(() => target)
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
      if (!isRefusal(error) || Date.now() - startedAt > maxRefusalMs) throw error
      await delay(20)
    }
  }
}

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
      if (!isRefusal(error) || Date.now() - startedAt > maxRefusalMs) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}
const maxRefusalMs = 1000

/** True when an error says that there is no such file or folder. Any other error says nothing about that. */
export function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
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

/** Returns a text that changes whenever a program writes the file. Empty when there is no such file. */
export async function versionOf(file: string): Promise<string> {
  const entry = await unlessMissing(() => stat(file, { bigint: true }), null)
  return entry ? `${entry.mtimeNs} ${entry.size} ${entry.ino}` : ''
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
  const entry = await stat(target).catch(() => null)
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

function isRefusal(error: unknown): boolean {
  return ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}

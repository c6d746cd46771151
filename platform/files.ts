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
import { cp, lstat, mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'

/** What is long may come in parts, which are asked for one after the other. */
type FileContent = string | Uint8Array | Iterable<Uint8Array>

/** Replaces a file whole: a crash leaves either the old content or the new, never a half-written file. */
export async function replaceFile(file: string, content: FileContent): Promise<void> {
  await replaceFileIf(file, content, async () => true)
}

/** As `replaceFile`, but asks once more right before the new content takes its place. False: the old one stays. */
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
      await renamePatiently(aside, file)
      isDone = true
    }
    return isDone
  } finally {
    if (!isDone) await rm(aside, { force: true })
  }
}

/*
 * What can't be read is not the same as what isn't there. Functions named `…IfThere` and `…In` give null or nothing only
 * when the system says that there is none, and throw when it refuses. Functions named `…IfReadable` give null or nothing
 * in both cases: use them only where the caller neither deletes, forgets, overwrites nor claims anything on the strength
 * of it. A disk that is away also says that there is none: ask `isDeleted` before you forget a file or its settings.
 */

/** Returns a file's text, or null when there is no such file. */
export function readIfThere(file: string): Promise<string | null> {
  return unlessMissing(() => readFile(file, 'utf8'), null)
}

/** Follows links. Null when nothing is there. */
export function statIfThere(file: string): Promise<Stats | null> {
  return unlessMissing(() => stat(file), null)
}

/** Describes the link itself where the path is one. Null when nothing is there. */
export function lstatIfThere(file: string): Promise<Stats | null> {
  return unlessMissing(() => lstat(file), null)
}

/** Lists a folder's names; none when there is no such folder. */
export function namesIn(folder: string): Promise<readonly string[]> {
  return unlessMissing(() => readdir(folder), [])
}

/** Lists a folder's entries with their kinds; none when there is no such folder. */
export function entriesIn(folder: string): Promise<readonly Dirent[]> {
  return unlessMissing(() => readdir(folder, { withFileTypes: true }), [])
}

/** False when nothing is there. Throws when the system can't say, unlike `existsSync`. */
export function isThereSync(file: string): boolean {
  return unlessMissingSync(() => statSync(file), null) !== null
}

export function namesInSync(folder: string): readonly string[] {
  return unlessMissingSync(() => readdirSync(folder), [])
}

/** True only when the folder above could be listed and lacks the name: a file on a disk that is away isn't deleted. */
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

export function namesIfReadable(folder: string): Promise<readonly string[]> {
  return readdir(folder).catch(() => [])
}

export function entriesIfReadable(folder: string): Promise<readonly Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => [])
}

/** Gives `none` when the system says that there is no such file or folder. */
async function unlessMissing<Found, None>(look: () => Promise<Found>, none: None): Promise<Found | None> {
  try {
    return await untilAllowed(look)
  } catch (error) {
    if (isMissing(error)) return none
    throw error
  }
}

/** Windows refuses for a moment while another process replaces the file or a virus scanner reads it. */
async function untilAllowed<Found>(look: () => Promise<Found>): Promise<Found> {
  const startedAt = Date.now()
  for (;;) {
    try {
      return await look()
    } catch (error) {
      if (!isRefusal(error) || Date.now() - startedAt > maxRefusalMs) throw error
      await delay(20)
    }
  }
}

function unlessMissingSync<Found, None>(look: () => Found, none: None): Found | None {
  const startedAt = Date.now()
  for (;;) {
    try {
      return look()
    } catch (error) {
      if (isMissing(error)) return none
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

/** The first bytes, which tell what a file is; zeros follow where it is shorter. */
export async function beginningOf(file: string, length: number): Promise<Buffer> {
  const opened = await open(file)
  try {
    return (await opened.read(Buffer.alloc(length), 0, length, 0)).buffer
  } finally {
    await opened.close()
  }
}

/** Changes whenever a program writes the file. Empty when there is no such file. */
export async function versionOf(file: string): Promise<string> {
  const entry = await unlessMissing(() => stat(file, { bigint: true }), null)
  return entry ? `${entry.mtimeNs} ${entry.size} ${entry.ino}` : ''
}

/** As `replaceFile`, for the few callers that cannot wait for long. */
export function replaceFileSync(file: string, content: string | Uint8Array, aside = temporaryName(file)): void {
  mkdirSync(path.dirname(file), { recursive: true })
  try {
    writeFileSync(aside, content, { flush: true })
    renameFirmly(aside, file)
  } catch (error) {
    rmSync(aside, { force: true })
    throw error
  }
}

/** Keeps a damaged file under another name before another takes its place. Needs no room, and need not read it. */
export function setAsideSync(file: string): string | null {
  if (!existsSync(file)) return null
  const aside = `${file}.corrupt.bak`
  try {
    rmSync(aside, { force: true })
    linkSync(file, aside)
  } catch {
    copyFileSync(file, aside)
  }
  return aside
}

/**
 * The only way from an outside name to a path: a plain file name inside the folder, or null.
 * Separators, drives, device names and dots that lead elsewhere are refused on every system.
 */
export function insideFolder(folder: string, name: unknown): string | null {
  if (typeof name !== 'string' || !isPlainFileName(name)) return null
  return path.join(folder, name)
}

export function isPlainFileName(name: string): boolean {
  if (name === '' || name === '.' || name === '..' || name.length > 255) return false
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is refused here
  if (/[\\/:*?"<>|\u0000-\u001f]/.test(name)) return false
  if (/[. ]$/.test(name)) return false
  return !/^(con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]) *(\.|$)/i.test(name)
}

/**
 * Names a file of our own after something from outside. Names that leave no room for an ending are cut; the same one
 * always gives the same.
 */
export function ownFileName(name: string): string {
  const length = process.platform === 'win32' ? name.length : Buffer.byteLength(name)
  if (length <= longestName - longestEnding) return name
  const digest = createHash('sha256').update(name).digest('hex').slice(0, 16)
  return `${[...name].slice(0, 40).join('')}-${digest}`
}
const longestName = 255
/** As in `.cache.bak.tmp_1234567_0123abcd`. */
const longestEnding = 31

/** True when the path lies in the folder or is the folder itself; both are taken as they are, without following links. */
export function isInside(folder: string, file: string): boolean {
  const way = path.relative(path.resolve(folder), path.resolve(file))
  return way === '' || (way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way))
}

/** True when both name the same file or folder; letter case counts where the system lets it count. */
export function isSamePath(one: string, other: string): boolean {
  return path.relative(one, other) === ''
}

function temporaryName(file: string): string {
  return `${file}.tmp_${process.pid}_${randomBytes(4).toString('hex')}`
}

/** True for a file that was being written when its writer was ended. */
export function isTemporaryName(name: string): boolean {
  return /\.tmp_\d+_[0-9a-f]{8}$/.test(name)
}

/** Windows refuses a rename while another program reads what is there, as those do that guard a computer. */
export async function renamePatiently(from: string, to: string): Promise<void> {
  const began = Date.now()
  for (;;) {
    try {
      return await rename(from, to)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EXDEV') return moveToOtherDisk(from, to)
      if (!isRefusal(error) || Date.now() - began > (await patienceFor(from))) throw error
      await delay(40)
    }
  }
}

/** Whoever has many models may keep a folder of VTube Studio on another disk, behind a link. */
async function moveToOtherDisk(from: string, to: string): Promise<void> {
  const aside = temporaryName(to)
  try {
    await cp(from, aside, { recursive: true })
    await renamePatiently(aside, to)
  } finally {
    await removePatiently(aside).catch(() => {})
  }
  await removePatiently(from)
}

/** Removes a file, or a folder with everything in it, if there is one. Windows refuses while somebody has it open. */
export function removePatiently(place: string): Promise<void> {
  return rm(place, { recursive: true, force: true, maxRetries: 7, retryDelay: 100 })
}

/** New folders are read file by file. */
async function patienceFor(place: string): Promise<number> {
  const entry = await stat(place).catch(() => null)
  return entry?.isDirectory() ? 30_000 : 10_000
}

function renameFirmly(from: string, to: string): void {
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

import { randomBytes } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'

/** Replaces a file whole: a crash leaves either the old content or the new, never a half-written file. */
export async function replaceFile(file: string, content: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true })
  const aside = temporaryName(file)
  try {
    await writeFile(aside, content, { flush: true })
    await renamePatiently(aside, file)
  } catch (error) {
    await rm(aside, { force: true })
    throw error
  }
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

/** Keeps a damaged file under another name before somebody writes over it. */
export function setAsideSync(file: string): string | null {
  if (!existsSync(file)) return null
  const aside = `${file}.corrupt.bak`
  copyFileSync(file, aside)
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

/** Windows refuses a rename while another program reads the file; that passes within moments. */
async function renamePatiently(from: string, to: string): Promise<void> {
  const deadline = Date.now() + 1000
  for (;;) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (!isRefusal(error) || Date.now() > deadline) throw error
      await delay(40)
    }
  }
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

/*
 * Checks that a downloaded file looks like a Windows program, and swaps it in for the installed
 * one. The swap works by renaming within one folder: the old program moves to a backup name, the
 * new one takes its place and is checked again, and only then is the backup deleted.
 */
import { open, rm } from 'node:fs/promises'
import path from 'node:path'
import { lstatIfThere } from '../../../platform/file-lookup.ts'
import { renameWithRetry } from '../../../platform/files.ts'

/** Throws unless the file has the headers of a Windows program. */
export async function validatePortableExecutable(file: string): Promise<void> {
  const found = await lstatIfThere(file)
  if (!found?.isFile() || found.size < 256) throw new Error('Downloaded V1 launcher is not a regular executable')
  const handle = await open(file)
  try {
    const start = await handle.read(Buffer.alloc(64), 0, 64, 0)
    if (start.bytesRead < 64 || start.buffer.toString('latin1', 0, 2) !== 'MZ') {
      throw new Error('Downloaded V1 launcher has an invalid DOS header')
    }
    // Bytes 60 to 63 hold the position of the PE header. It must lie after the 64 bytes just read
    // and leave room for its four-byte signature: in a file of 256 bytes, 252 is the last valid
    // offset.
    const offset = start.buffer.readUInt32LE(60)
    if (offset < 64 || offset > found.size - 4) throw new Error('Downloaded V1 launcher has an invalid PE offset')
    const header = await handle.read(Buffer.alloc(4), 0, 4, offset)
    if (header.buffer.toString('latin1') !== 'PE\0\0') {
      throw new Error('Downloaded V1 launcher has an invalid PE signature')
    }
  } finally {
    await handle.close()
  }
}

/** Replaces the old program with the new one. If anything fails, the old program is restored. */
export async function replaceV1LauncherAtomically(temporary: string, destination: string): Promise<string> {
  const [from, to] = [path.resolve(temporary), path.resolve(destination)]
  // Both must be in the same folder, so that the renames never have to move data between drives.
  if (from === to || path.dirname(from) !== path.dirname(to)) throw new Error('V1 replacement paths are invalid')
  await validatePortableExecutable(from)
  const backup = path.join(path.dirname(to), `.Kestrow.v1-backup-${process.pid}-${Date.now()}.exe`)
  const old = await lstatIfThere(to)
  if (old && !old.isFile()) throw new Error('Existing V1 launcher path is unsafe')
  if (old) await renameWithRetry(to, backup)
  try {
    await renameWithRetry(from, to)
    await validatePortableExecutable(to)
  } catch (error) {
    if (old) {
      // The rejected file has to go first, to free the name for the backup. Errors here are
      // dropped so that the caller gets the original one.
      await rm(to, { force: true }).catch(() => {})
      await renameWithRetry(backup, to).catch(() => {})
    }
    throw error
  }
  await rm(backup, { force: true }).catch(() => {})
  return to
}

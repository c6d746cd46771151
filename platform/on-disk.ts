import { open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'

/**
 * Waits until a file, or everything in a folder, has left the memory of the system. Whoever notes down that something is
 * there does this first: after a power cut the note would be right, and the files blank.
 */
export async function untilOnDisk(place: string): Promise<void> {
  const isFolder = (await stat(place)).isDirectory()
  const entries = isFolder ? await readdir(place, { recursive: true, withFileTypes: true }) : []
  const found = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const files = (isFolder ? found : [place]).values()
  const flushOneByOne = async () => {
    for (const file of files) await flush(file)
  }
  await Promise.all(Array.from({ length: 4 }, flushOneByOne))
}

async function flush(file: string): Promise<void> {
  // Windows does it only for those who may write; what others hold open has been there for long
  const opened = await open(file, 'r+').catch((error: NodeJS.ErrnoException) => {
    if (!['EACCES', 'EPERM', 'EBUSY'].includes(error.code ?? '')) throw error
    return null
  })
  try {
    await opened?.sync()
  } finally {
    await opened?.close()
  }
}

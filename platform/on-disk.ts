import { open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'

/**
 * Waits until a file, or everything in a folder, is physically on disk. Call it before you record that a file exists:
 * after a power cut the record could be there and the file empty.
 */
export async function untilOnDisk(target: string): Promise<void> {
  const isFolder = (await stat(target)).isDirectory()
  const entries = isFolder ? await readdir(target, { recursive: true, withFileTypes: true }) : []
  const found = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const files = (isFolder ? found : [target]).values()
  const flushOneByOne = async () => {
    for (const file of files) await flush(file)
  }
  await Promise.all(Array.from({ length: 4 }, flushOneByOne))
}

async function flush(file: string): Promise<void> {
  // Windows flushes only files that we may write. A file that another program has open was written long ago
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

import path from 'node:path'
import { availableBytes } from '../../platform/disk-space.ts'
import { statIfThere } from '../../platform/file-lookup.ts'
import { renameWithRetry } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { throwExplained } from '../failures.ts'
import { tryLock } from '../runtime/runtime-lock.ts'
import { secureAddress } from '../services/addresses.ts'
import { ServiceFailure } from '../services/failures.ts'
import { type DownloadWatch, removeStaleDownloads, StoredDownload } from './stored-download.ts'

interface OfferedFile {
  readonly url: string
  /** SHA-256 of the whole file. A download with another hash is rejected. */
  readonly sha256: string
}

/**
 * Downloads a model file and passes it to `use`. The download lies in the VTube Studio folder, so that `use` only has
 * to rename it. An interrupted download is continued at the next try.
 */
export async function withModelDownload<Result>(
  { url, sha256 }: OfferedFile,
  vtsFolder: string,
  onProgress: DownloadWatch['onProgress'],
  use: (download: StoredDownload) => Promise<Result>,
): Promise<Result> {
  const lock = await tryLock(`download-${sha256}`)
  if (!lock) throw new ServiceFailure('downloadRunning')
  try {
    const downloads = path.join(vtsFolder, '.launcher-downloads')
    await removeStaleDownloads(downloads)
    const download = new StoredDownload(downloads, secureAddress(url), sha256)
    const watch = {
      onConnect() {},
      onProgress,
      requireDiskSpace: (bytes: number) => requireDiskSpace(vtsFolder, bytes),
    }
    await download.complete(silenceTimeoutSeconds, watch).catch(throwExplained)
    await verifyHash(download, sha256)
    return await use(download)
  } finally {
    await lock.release()
  }
}

/** Moves a download to its final path. Fails when another program has an earlier file there open. */
export async function installDownload({ file }: StoredDownload, target: string): Promise<void> {
  await untilOnDisk(file)
  await renameWithRetry(file, target).catch(() => {
    throw new ServiceFailure('modelInUse')
  })
}

/** Seconds without new data after which a download fails. */
const silenceTimeoutSeconds = 60

/**
 * Throws when the disk is too full or the folder is gone. This is checked repeatedly, since a folder that the user
 * moves during a download must not be created again.
 */
async function requireDiskSpace(folder: string, bytes: number): Promise<void> {
  if (!(await statIfThere(folder))) throw new ServiceFailure('folderUnknown')
  if ((await availableBytes(folder)) < bytes) throwExplained({ code: 'ENOSPC' })
}

async function verifyHash(download: StoredDownload, sha256: string): Promise<void> {
  if ((await download.sha256()) === sha256.toLowerCase()) return
  await download.remove()
  throw new ServiceFailure('downloadDamaged')
}

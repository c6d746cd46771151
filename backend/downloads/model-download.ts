import { existsSync } from 'node:fs'
import path from 'node:path'
import { availableBytes } from '../../platform/disk-space.ts'
import { renamePatiently } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { explainDisk } from '../disk-faults.ts'
import { tryClaim } from '../runtime/claim.ts'
import { secureAddress } from '../services/addresses.ts'
import { ServiceFailure } from '../services/failures.ts'
import { type DownloadWatch, PartialDownload, removeStaleDownloads } from './partial-download.ts'

interface OfferedFile {
  readonly url: string
  /** Of the whole content; nothing else is taken for the model. */
  readonly sha256: string
}

/**
 * Fetches a model file and hands it over for its place in the VTube Studio folder. It lies on the same disk, so that it
 * only has to change its name. What has come stays until it is removed: the next try goes on from there.
 */
export async function withModelDownload<Result>(
  { url, sha256 }: OfferedFile,
  vtsFolder: string,
  onProgress: DownloadWatch['onProgress'],
  use: (download: PartialDownload) => Promise<Result>,
): Promise<Result> {
  const claim = await tryClaim(`download-${sha256}`)
  if (!claim) throw new ServiceFailure('downloadRunning')
  try {
    const downloads = path.join(vtsFolder, '.launcher-downloads')
    await removeStaleDownloads(downloads)
    const download = new PartialDownload(downloads, secureAddress(url), sha256)
    const watch = { onConnect() {}, onProgress, requireRoom: (bytes: number) => requireRoom(vtsFolder, bytes) }
    await download.complete(patience, watch).catch(explainDisk)
    await prove(download, sha256)
    return await use(download)
  } finally {
    await claim.release()
  }
}

/** Takes the place of an earlier file, unless somebody holds that open. */
export async function putInPlace({ file }: PartialDownload, place: string): Promise<void> {
  await untilOnDisk(file)
  await renamePatiently(file, place).catch(() => {
    throw new ServiceFailure('modelInUse')
  })
}

/** Seconds without a single byte. */
const patience = 60

/** Asked again and again while the file comes: whoever moves the folder meanwhile must not get a new one in its place. */
async function requireRoom(folder: string, bytes: number): Promise<void> {
  if (!existsSync(folder)) throw new ServiceFailure('folderUnknown')
  if ((await availableBytes(folder)) < bytes) explainDisk({ code: 'ENOSPC' })
}

async function prove(download: PartialDownload, sha256: string): Promise<void> {
  if ((await download.sha256()) === sha256.toLowerCase()) return
  await download.remove()
  throw new ServiceFailure('downloadDamaged')
}

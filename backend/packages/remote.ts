import path from 'node:path'
import * as v from 'valibot'
import { removeWithRetry } from '../../platform/files.ts'
import { text } from '../../shared/outside-records.ts'
import type { Progress, Step } from '../command.ts'
import { packageAddress } from '../downloads/package-address.ts'
import { removeStaleDownloads, StoredDownload } from '../downloads/stored-download.ts'
import { ActionFailure } from '../failures.ts'
import { withLock } from '../runtime/runtime-lock.ts'
import { type CatalogEntry, catalogEntry } from './catalog.ts'
import { damagedPackage, installPackage, requireStoreSpace } from './install.ts'
import { changeStore, downloadsIn, readStore, type StoredPackage } from './store.ts'

export const downloadRequest = v.object({
  package: catalogEntry,
  timeout: v.fallback(v.number(), 600),
  /** The edition of the launcher that asks. */
  edition: text,
})

/** Downloads a package of the catalogue and installs it into the store. */
export async function downloadPackage(
  offer: CatalogEntry,
  { timeout, edition }: { readonly timeout: number; readonly edition: string },
  progress: (progress: Progress) => void,
): Promise<StoredPackage> {
  const { packageId, version, sha256 } = offer
  const reportProgress = (step: Step, downloadStats: Progress = {}) =>
    progress({
      scope: 'official_live_preset_package',
      packageId,
      title: offer.title || packageId,
      ...downloadStats,
      ...step,
    })
  const address = packageAddress(offer.downloadUrl)
  const { root: storageRoot } = await readStore()
  const download = new StoredDownload(downloadsIn(storageRoot), address, `${address.href}\n${version} ${sha256}`)
  await removeStaleDownloads(downloadsIn(storageRoot))
  return withLock(`download-${path.basename(download.file)}`, async () => {
    await download.complete(timeout, {
      onConnect: () => reportProgress(connecting),
      onProgress(downloaded, total, speed) {
        const percent = total > 0 ? Math.floor((100 * downloaded) / total) : 0
        reportProgress(downloading, { downloaded, total, speed, percent })
      },
      // The disk must hold both the archive and the unpacked files
      requireDiskSpace: bytes => requireStoreSpace(storageRoot, 2 * bytes),
    })
    reportProgress(verifying, { percent: 100 })
    const received = await download.sha256()
    try {
      if (sha256 !== '' && sha256 !== received) throw damagedPackage()
      const source = { file: download.file, sha256: received, remoteSha256: sha256, editions: [edition] }
      const installed = await installPackage({ ...source, origin: 'download', promised: { packageId, version } })
      await download.remove()
      return installed
    } catch (error) {
      if (isPackageAtFault(error)) await download.remove()
      throw error
    }
  })
}

const connecting: Step = { key: 'livePresets.connectingOfficialDownload', message: '正在连接官方包下载...' }
const downloading: Step = { key: 'livePresets.downloadingOfficialPackage', message: '正在下载官方包...' }
const verifying: Step = { key: 'livePresets.verifyingOfficialPackage', message: '官方包下载完成，正在校验...' }

/**
 * Returns true if the downloaded archive is at fault, so that it must be deleted. Failures with a code, such as a full
 * disk, leave it usable.
 */
function isPackageAtFault(error: unknown): boolean {
  return error instanceof ActionFailure && error.result.code === undefined
}

/** Deletes all packages and returns their number. Throws if one of them is playing. */
export async function clearStore(): Promise<number> {
  return changeStore(async store => {
    const stored = store.packages
    for (const one of stored) await store.remove(one)
    await removeWithRetry(downloadsIn(store.root))
    return stored.length
  })
}

/**
 * Deletes downloaded packages that are no longer published in any edition. Keeps packages that the user has imported,
 * and deletes nothing if the catalogue is empty. Indexes of earlier versions don't name editions: then the first
 * edition that asks decides.
 */
export async function prunePackages(
  offered: readonly CatalogEntry[],
  edition: string,
): Promise<readonly StoredPackage[]> {
  const ids = new Set(offered.map(({ packageId }) => packageId))
  if (ids.size === 0) return []
  return changeStore(async store => {
    const downloaded = store.packages.filter(({ origin }) => origin === 'download')
    for (const stored of downloaded) {
      const isOffered = ids.has(stored.packageId)
      const isKnown = stored.editions.includes(edition)
      if (isKnown === isOffered && stored.editions.length > 0) continue
      const others = stored.editions.filter(other => other !== edition)
      if (isOffered) await store.describe({ ...stored, editions: [...others, edition] })
      else if (others.length > 0) await store.describe({ ...stored, editions: others })
      // A package that is playing can't be deleted now; the next sync tries again
      else await store.remove(stored).catch(() => {})
    }
    return downloaded.filter(({ packageId }) => !store.find(packageId))
  })
}

import path from 'node:path'
import * as v from 'valibot'
import { removePatiently } from '../../platform/files.ts'
import { text } from '../../shared/outside-records.ts'
import type { Progress } from '../command.ts'
import { PartialDownload, removeStaleDownloads } from '../downloads/partial-download.ts'
import { packageAddress } from '../downloads/web.ts'
import { withClaim } from '../runtime/claim.ts'
import { ActionFailure } from '../vts/errors.ts'
import { type CatalogueEntry, catalogueEntry } from './catalogue.ts'
import { damagedPackage, installPackage, requireRoom } from './install.ts'
import { storeFolder } from './location.ts'
import { changeStore, downloadsIn, type StoredPackage } from './store.ts'

export const downloadRequest = v.object({
  package: catalogueEntry,
  timeout: v.fallback(v.number(), 600),
  /** Of the launcher that asks. */
  edition: text,
})

/** Brings a package of the catalogue into the store. */
export async function downloadPackage(
  offer: CatalogueEntry,
  { timeout, edition }: { readonly timeout: number; readonly edition: string },
  progress: (progress: Progress) => void,
): Promise<StoredPackage> {
  const { packageId, version, sha256 } = offer
  const tell = (message: string, figures: Progress = {}) =>
    progress({ scope: 'official_live_preset_package', packageId, title: offer.title || packageId, message, ...figures })
  const address = packageAddress(offer.downloadUrl)
  const storageRoot = await storeFolder()
  const partial = new PartialDownload(downloadsIn(storageRoot), address, `${address.href}\n${version} ${sha256}`)
  await removeStaleDownloads(downloadsIn(storageRoot))
  return withClaim(`download-${path.basename(partial.file)}`, async () => {
    await partial.complete(timeout, {
      onConnect: () => tell('正在连接官方包下载...'),
      onProgress(downloaded, total, speed) {
        const percent = total > 0 ? Math.floor((100 * downloaded) / total) : 0
        tell('正在下载官方包...', { downloaded, total, speed, percent })
      },
      // once as it comes, once unpacked
      requireRoom: bytes => requireRoom(storageRoot, 2 * bytes),
    })
    tell('官方包下载完成，正在校验...', { percent: 100 })
    const received = await partial.sha256()
    try {
      if (sha256 !== '' && sha256 !== received) throw damagedPackage()
      const source = { file: partial.file, sha256: received, remoteSha256: sha256, editions: [edition] }
      const installed = await installPackage({ ...source, origin: 'download', promised: { packageId, version } })
      await partial.remove()
      return installed
    } catch (error) {
      if (isFaultOfPackage(error)) await partial.remove()
      throw error
    }
  })
}

/** What was downloaded is of no use then. A full disk or a file in use has a code, and passes. */
function isFaultOfPackage(error: unknown): boolean {
  return error instanceof ActionFailure && error.result.code === undefined
}

/** Removes every package and gives their number. One that plays just now stays, and is the reason for a failure. */
export async function clearStore(): Promise<number> {
  return changeStore(async store => {
    const stored = store.packages
    for (const one of stored) await store.remove(one)
    await removePatiently(downloadsIn(store.root))
    return stored.length
  })
}

/**
 * Removes what the catalogue has taken back, unless the other edition still has it. What the user has brought stays, and an
 * empty catalogue takes nothing back. Indexes of earlier versions name no editions: whoever looks first decides there.
 */
export async function prunePackages(
  offered: readonly CatalogueEntry[],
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
      // one that plays just now goes the next time
      else await store.remove(stored).catch(() => {})
    }
    return downloaded.filter(({ packageId }) => !store.find(packageId))
  })
}

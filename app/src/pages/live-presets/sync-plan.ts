import { remotePackageNeedsUpdate } from '../../../../shared/live-preset-updates.ts'
import type { CatalogueEntry, CheckedPackage } from '../../../bridge/live-presets.ts'

const restBetweenSyncs = 30 * 60_000

/**
 * An edition looks for updates by itself now and then, and at once when there is no preset at all. A time to come was
 * written while the clock was wrong.
 */
export function isSyncDue(lastSync: number, now: number, isForced: boolean): boolean {
  const wasJustNow = lastSync <= now && now - lastSync < restBetweenSyncs
  return isForced || !wasJustNow
}

export interface SyncPlan {
  readonly wanted: readonly CatalogueEntry[]
  readonly upToDate: readonly CatalogueEntry[]
}

/** A damaged package is fetched again, and whoever asks by hand gets every package anew. */
export function planSync(
  offers: readonly CatalogueEntry[],
  installed: readonly CheckedPackage[],
  everything: boolean,
): SyncPlan {
  const whole = installed.filter(({ isDamaged }) => !isDamaged)
  const wanted = everything ? offers : offers.filter(offer => remotePackageNeedsUpdate(offer, whole))
  const ids = new Set(wanted.map(({ packageId }) => packageId))
  return { wanted, upToDate: offers.filter(({ packageId }) => !ids.has(packageId)) }
}

/** Of the status row when this many of all downloads are done. */
export function progressBefore(done: number, all: number): number {
  return Math.min(85, 35 + Math.round((done / Math.max(1, all)) * 45))
}

const littleSpace = 10 * 1024 ** 3

/** Nobody is asked about a disk of which nothing is known. */
export function isSpaceLow(availableBytes: number | undefined): boolean {
  return availableBytes !== undefined && availableBytes > 0 && availableBytes < littleSpace
}

import { remotePackageNeedsUpdate } from '../../../../shared/live-preset-updates.ts'
import type { CatalogEntry, CheckedPackage } from '../../../bridge/live-presets.ts'

const autoSyncIntervalMs = 30 * 60_000

/**
 * Returns true if an automatic sync is due. Ignores a time in the future, which was written while the clock was wrong.
 */
export function isSyncDue(lastSync: number, now: number, isForced: boolean): boolean {
  const wasJustNow = lastSync <= now && now - lastSync < autoSyncIntervalMs
  return isForced || !wasJustNow
}

export interface SyncPlan {
  readonly wanted: readonly CatalogEntry[]
  readonly upToDate: readonly CatalogEntry[]
}

/** Sorts published packages by whether they need a download. Damaged packages always do. */
export function planSync(
  offers: readonly CatalogEntry[],
  installed: readonly CheckedPackage[],
  includeUpToDate: boolean,
): SyncPlan {
  const intact = installed.filter(({ isDamaged }) => !isDamaged)
  const wanted = includeUpToDate ? offers : offers.filter(offer => remotePackageNeedsUpdate(offer, intact))
  const ids = new Set(wanted.map(({ packageId }) => packageId))
  return { wanted, upToDate: offers.filter(({ packageId }) => !ids.has(packageId)) }
}

/** Returns the percentage for the status row when `done` of `all` downloads are complete. */
export function progressBefore(done: number, all: number): number {
  return Math.min(85, 35 + Math.round((done / Math.max(1, all)) * 45))
}

const lowSpaceBytes = 10 * 1024 ** 3

/** Returns false if the free space is unknown. */
export function isSpaceLow(availableBytes: number | undefined): boolean {
  return availableBytes !== undefined && availableBytes > 0 && availableBytes < lowSpaceBytes
}

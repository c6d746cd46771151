import { SingleFlight, SingleFlightByKey } from '../../../../shared/async/single-flight.ts'
import { errorText, type Refused } from '../../../../shared/results.ts'
import type { CatalogEntry, CatalogueRequest, StoredPackage } from '../../../bridge/live-presets.ts'
import { DownloadSources } from '../../config/download-sources.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { LivePresetCatalogSources } from '../../services/live-preset-catalog-sources.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'
import { reasonOf } from '../../services/user-language.ts'
import { stage } from '../../stage/stage.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import type { PresetsView, PresetTasks } from './page-parts.ts'
import type { CatalogSync, PresetCatalog } from './preset-catalog.ts'
import type { StorageChoice } from './storage-choice.ts'
import { isSyncDue, planSync, progressBefore } from './sync-plan.ts'

export type SyncResult = SyncSuccess | { readonly success: false; readonly error?: string; readonly code?: string }

interface SyncSuccess {
  readonly success: true
  readonly catalogUrl: string
  /** All published packages. */
  readonly packages: readonly CatalogEntry[]
  readonly downloaded: readonly (StoredPackage | CatalogEntry)[]
  readonly skipped: readonly SkippedPackage[]
  readonly failed: readonly FailedPackage[]
  readonly downloadedCount: number
  readonly skippedCount: number
  readonly failedCount: number
}

interface PackageVersion {
  readonly packageId: string
  readonly version: string
  readonly sha256: string
}
type SkippedPackage = PackageVersion & { readonly reason: 'up_to_date' }
type FailedPackage = PackageVersion & { readonly error: string }

interface SyncRun {
  /** True if the user started the sync: results and failures are then shown in messages. */
  readonly manual: boolean
  /** True if there is no usable preset: all packages are then downloaded again. */
  readonly repairEmptyCatalog: boolean
  /** Sync only this package. All if missing. */
  readonly packageId?: string
}

/** Downloads new versions of the published packages. */
export class RemoteSync implements CatalogSync {
  readonly #catalog: PresetCatalog
  readonly #view: PresetsView
  readonly #tasks: PresetTasks
  readonly #storage: StorageChoice
  readonly #running = new SingleFlight<SyncResult>()
  readonly #repairs = new SingleFlightByKey<SyncResult>()
  readonly #warmup = new SingleFlight<unknown>()

  constructor(catalog: PresetCatalog, view: PresetsView, tasks: PresetTasks, storage: StorageChoice) {
    this.#catalog = catalog
    this.#view = view
    this.#tasks = tasks
    this.#storage = storage
    catalog.sync = this
  }

  get isSyncing(): boolean {
    return this.#running.running
  }

  /** True while assets of new packages are being prepared. No preset can start then. */
  get isWarmingUp(): boolean {
    return this.#warmup.running
  }

  /** Syncs the packages if the last automatic sync is long enough ago. Returns undefined if nothing was done. */
  async autoSyncRemotePackages({
    repairEmptyCatalog,
    force = false,
  }: {
    readonly repairEmptyCatalog: boolean
    readonly force?: boolean
  }) {
    if (this.#running.current) {
      this.#view.setLoading(true, i18n.t('livePresets.syncInProgress'), { progress: 35, nonBlocking: true })
      return this.#running.current
    }
    // A new version of the package would delete the music that is playing
    if (stage.show) return undefined
    const storageKey = `live_preset_auto_sync_checked_at_${features.getEdition()}`
    const isForced = force || !this.#catalog.hasLocalOfficialPresets()
    if (!isSyncDue(Number(readStored(storageKey)), Date.now(), isForced)) return undefined
    const result = await this.checkRemoteUpdates({ manual: false, repairEmptyCatalog })
    if (result.success) writeStored(storageKey, Date.now())
    return result
  }

  /** Syncs the packages. During a running sync, returns that sync's result. */
  checkRemoteUpdates(run: SyncRun): Promise<SyncResult> {
    return this.#running.run(async () => {
      const text = run.manual ? 'livePresets.syncingOfficialPackages' : 'livePresets.checkingOfficialUpdates'
      this.#show(i18n.t(text), 15)
      this.#view.setSyncAvailable(false)
      try {
        return await this.#syncStepwise(run)
      } catch (error) {
        console.error('[LivePresets] sync:', error)
        const reason = errorText(error)
        if (run.manual) showWarning(reason || i18n.t('livePresets.remoteSyncFailed'))
        return { success: false, error: reason || 'remote sync failed' }
      } finally {
        this.#view.setSyncAvailable(true)
        this.#view.setLoading(false)
      }
    })
  }

  /** Downloads a damaged package again. Waits for a running sync and for other repairs. */
  downloadAgain(packageId: string): Promise<SyncResult> {
    return this.#repairs.run(packageId, async () => {
      // `checkRemoteUpdates` would return the running sync's result, which may not cover this package
      while (this.#running.current) await this.#running.current
      return this.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false, packageId })
    })
  }

  async #syncStepwise(run: SyncRun): Promise<SyncResult> {
    this.#show(i18n.t('livePresets.readingRemoteCatalog'), 25)
    const catalog = await apiService.officialRemoteCatalog(await remoteCatalogPayload())
    if (!catalog.success) return endSync(catalog, run)
    const offers = catalog.packages.filter(({ enabled }) => enabled)
    const list = await apiService.officialPackageList()
    // Without the list, every package would seem to be missing
    if (!list.success) return endSync(list, run)
    const { packages: installed } = list
    const requested = run.packageId ? offers.filter(({ packageId }) => packageId === run.packageId) : offers
    const { wanted, upToDate } = planSync(requested, installed, run.manual || run.repairEmptyCatalog)
    // A manual sync downloads all packages again, but reports only the outdated ones
    const outdated = run.packageId ? wanted : planSync(requested, installed, run.repairEmptyCatalog).wanted
    this.#catalog.remotePackages = wanted
    if (wanted.length > 0) this.#show(updateFoundText(wanted, installed), 32)
    if (!run.manual) await this.#storage.confirmLowStorageAutoDownload(wanted.length)

    const { downloaded, failed } = await this.#download(wanted)
    if (failed.length > 0) {
      console.warn('[LivePresets] Some packages were not downloaded:', failed)
      showWarning(i18n.t('livePresets.remotePartialFailed', { count: failed.length }))
    }
    // Offers with a wrong id can't be downloaded. The installed package with the right id must stay then
    if (catalog.isComplete && !run.packageId && failed.length === 0) await deleteUnpublished(offers)
    this.#catalog.remotePackages = offers.filter(offer => failed.some(({ packageId }) => packageId === offer.packageId))
    const isNew = ({ packageId }: { readonly packageId: string }) =>
      outdated.some(offer => offer.packageId === packageId)
    const counts = {
      all: downloaded.length,
      new: downloaded.filter(isNew).length,
      missing: failed.filter(isNew).length,
    }
    await this.#showOutcome(counts, run)
    const skipped = upToDate.map(offer => ({ ...versionOf(offer), reason: 'up_to_date' as const }))
    return {
      success: true,
      catalogUrl: catalog.catalogUrl,
      packages: offers,
      downloaded,
      skipped,
      failed,
      downloadedCount: downloaded.length,
      skippedCount: skipped.length,
      failedCount: failed.length,
    }
  }

  /**
   * Downloads packages one after the other. If the disk is full, offers once to choose another folder. Packages that
   * fail are skipped.
   */
  async #download(wanted: readonly CatalogEntry[]) {
    const downloaded: (StoredPackage | CatalogEntry)[] = []
    const failed: FailedPackage[] = []
    let hasOfferedFolder = false
    for (const [index, offer] of wanted.entries()) {
      const title = offer.title || offer.packageId
      const counts = { current: index + 1, total: wanted.length, title }
      const request = { package: offer, timeout: 600, edition: features.getEdition() }
      this.#show(i18n.t('livePresets.downloadingPackageProgress', counts), progressBefore(index, wanted.length))
      let result = await apiService.officialRemotePackageDownload(request)
      if (!result.success && result.code === 'LIVE_PRESET_DISK_SPACE_LOW' && !hasOfferedFolder) {
        hasOfferedFolder = true
        if (await this.#storage.offerStorageChange(result)) {
          result = await apiService.officialRemotePackageDownload(request)
        }
      }
      if (result.success) downloaded.push(result.package ?? offer)
      else failed.push({ ...versionOf(offer), error: result.error || result.message || 'download failed' })
    }
    return { downloaded, failed }
  }

  /**
   * Reloads the presets and tells the user what was downloaded. `missing` is the number of outdated packages whose
   * download has failed, of which the user was warned.
   */
  async #showOutcome(
    { all: count, new: newCount, missing }: Readonly<Record<'all' | 'new' | 'missing', number>>,
    { manual, packageId }: SyncRun,
  ): Promise<void> {
    this.#catalog.reloadOtherPages()
    if (count > 0) this.#show(i18n.t('livePresets.downloadedReplacingCache', { count }), 85)
    else this.#show(i18n.t(missing > 0 ? 'livePresets.loading' : 'livePresets.remoteAlreadyLatestRefreshing'), 100)
    await this.#catalog.load({ skipRemoteSync: true, warnsAboutRemoved: true })
    if (count > 0) {
      await this.warmupOfficialPackageAssets(92)
      this.#show(i18n.t('livePresets.officialUpdateComplete'), 100)
    }
    if (manual && newCount > 0) showSuccess(i18n.t('livePresets.remoteUpdated', { count: newCount }))
    else if (manual && !packageId && missing === 0) showSuccess(i18n.t('livePresets.remoteAlreadyLatest'))
  }

  async warmupOfficialPackageAssets(progress = 90): Promise<unknown> {
    if (!this.#warmup.running && !this.#catalog.hasLocalOfficialPresets()) return undefined
    const warmup = this.#warmup.run(async () => {
      this.#view.render()
      this.#show(i18n.t('livePresets.preparingOfficialAssets'), progress)
      return this.#tasks.warmUpBackgrounds().catch(error => console.error('[LivePresets] warm-up:', error))
    })
    const result = await warmup
    this.#view.render()
    return result
  }

  showEmptyCatalogSyncWarning(result: unknown): void {
    if (this.#catalog.hasLocalOfficialPresets() || Date.now() - emptyCatalogWarningAt < 5000) return
    emptyCatalogWarningAt = Date.now()
    showWarning(i18n.t('livePresets.emptyAutoSyncFailed'))
    console.warn('[LivePresets] There is no preset after a synchronisation:', result)
  }

  #show(message: string, progress: number): void {
    this.#view.setLoading(true, message, { progress, nonBlocking: true })
  }
}

/** Shared by all pages, so that only one of them shows the warning. */
let emptyCatalogWarningAt = Number.NEGATIVE_INFINITY

function endSync(failed: Refused, { manual }: SyncRun): Refused {
  console.warn('[LivePresets] The synchronisation ends:', failed.error)
  if (manual) showWarning(reasonOf(failed) || i18n.t('livePresets.remoteSyncFailed'))
  return failed
}

/** Reads the catalog from the latest release, and from the file servers if there is none. */
async function remoteCatalogPayload(): Promise<CatalogueRequest> {
  const isGlobal = features.isGlobal()
  const release = await (isGlobal ? LivePresetCatalogSources.resolveGlobal() : LivePresetCatalogSources.resolveCN())
  const archive = release.success && release.packageAssetUrl
  return {
    timeout: 20,
    fallbackUrls: DownloadSources.livePresetManifestUrls(),
    ...(release.success && { catalogUrl: release.manifestUrl }),
    ...(archive && { packageAssetUrls: [archive] }),
    ...(isGlobal && { includeDefaultCatalogFallback: false }),
  }
}

/**
 * Deletes downloaded packages that are no longer published. A failure is only logged, since the next sync tries again.
 */
async function deleteUnpublished(offers: readonly CatalogEntry[]): Promise<void> {
  const request = { packages: offers, edition: features.getEdition() }
  const { success, prunedCount, pruned, error } = await apiService.officialRemotePrune(request)
  if (!success) console.warn('[LivePresets] prune:', error)
  else if (prunedCount) console.log('[LivePresets] Removed packages that are no longer published:', pruned)
}

function updateFoundText(wanted: readonly CatalogEntry[], installed: readonly StoredPackage[]): string {
  const [first] = wanted
  const before = installed.find(({ packageId }) => packageId.trim() === first?.packageId.trim())
  return i18n.t(wanted.length > 1 ? 'livePresets.officialUpdatesFound' : 'livePresets.officialUpdateFound', {
    count: wanted.length,
    title: first?.title || first?.packageId || i18n.t('livePresets.officialPackage'),
    from: before?.version || i18n.t('livePresets.notInstalled'),
    to: first?.version || i18n.t('livePresets.latest'),
  })
}

function versionOf({ packageId, version, sha256 }: CatalogEntry): PackageVersion {
  return { packageId, version, sha256 }
}

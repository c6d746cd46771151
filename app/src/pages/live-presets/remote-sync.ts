import { SingleFlight, SingleFlightByKey } from '../../../../shared/async/single-flight.ts'
import { errorText } from '../../../../shared/results.ts'
import type { CatalogueEntry, CatalogueRequest, StoredPackage } from '../../../bridge/live-presets.ts'
import { DownloadSources } from '../../config/download-sources.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { LivePresetCatalogSources } from '../../services/live-preset-catalog-sources.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'
import { stage } from '../../stage/stage.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import type { PresetCatalogue, Syncing } from './catalogue.ts'
import type { PresetsView, PresetsWork } from './page-parts.ts'
import type { StorageChoice } from './storage-choice.ts'
import { isSyncDue, planSync, progressBefore } from './sync-plan.ts'

export type SyncResult = SyncSuccess | { readonly success: false; readonly error?: string; readonly code?: string }

interface SyncSuccess {
  readonly success: true
  readonly catalogUrl: string
  /** Everything that is published. */
  readonly packages: readonly CatalogueEntry[]
  readonly downloaded: readonly (StoredPackage | CatalogueEntry)[]
  readonly skipped: readonly SkippedPackage[]
  readonly failed: readonly FailedPackage[]
  readonly downloadedCount: number
  readonly skippedCount: number
  readonly failedCount: number
}

interface OfferMark {
  readonly packageId: string
  readonly version: string
  readonly sha256: string
}
type SkippedPackage = OfferMark & { readonly reason: 'up_to_date' }
type FailedPackage = OfferMark & { readonly error: string }

interface SyncRun {
  /** The user has asked for it, and wants to hear how it ended. */
  readonly manual: boolean
  /** There is no preset at all: whatever is there is fetched again. */
  readonly repairEmptyCatalog: boolean
  /** Only this one. */
  readonly packageId?: string
}

/** Keeps the installed packages in step with the published ones. */
export class RemoteSync implements Syncing {
  readonly #catalogue: PresetCatalogue
  readonly #view: PresetsView
  readonly #work: PresetsWork
  readonly #storage: StorageChoice
  readonly #running = new SingleFlight<SyncResult>()
  readonly #repairs = new SingleFlightByKey<SyncResult>()
  readonly #warmup = new SingleFlight<unknown>()

  constructor(catalogue: PresetCatalogue, view: PresetsView, work: PresetsWork, storage: StorageChoice) {
    this.#catalogue = catalogue
    this.#view = view
    this.#work = work
    this.#storage = storage
    catalogue.sync = this
  }

  get isSyncing(): boolean {
    return this.#running.running
  }

  /** While the assets of new packages are made ready, no preset can start. */
  get isWarmingUp(): boolean {
    return this.#warmup.running
  }

  /** Nothing when the last one was a short while ago. */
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
    // A new package would take the music away from the show
    if (stage.show) return undefined
    const stamp = `live_preset_auto_sync_checked_at_${features.getEdition()}`
    const isForced = force || !this.#catalogue.hasLocalOfficialPresets()
    if (!isSyncDue(Number(readStored(stamp)), Date.now(), isForced)) return undefined
    const result = await this.checkRemoteUpdates({ manual: false, repairEmptyCatalog })
    if (result.success) writeStored(stamp, Date.now())
    return result
  }

  /** Whoever calls during a run gets its result. */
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

  /** Mends a package that lacks something. Several come one after the other. */
  downloadAgain(packageId: string): Promise<SyncResult> {
    return this.#repairs.run(packageId, async () => {
      // Whoever calls during a run gets its result
      while (this.#running.current) await this.#running.current
      return this.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false, packageId })
    })
  }

  async #syncStepwise(run: SyncRun): Promise<SyncResult> {
    this.#show(i18n.t('livePresets.readingRemoteCatalog'), 25)
    const catalogue = await apiService.officialRemoteCatalog(await remoteCatalogPayload())
    if (!catalogue.success) {
      console.warn('[LivePresets] The catalogue cannot be read:', catalogue.error)
      if (run.manual) showWarning(catalogue.error || i18n.t('livePresets.remoteSyncFailed'))
      return catalogue
    }
    const offers = catalogue.packages.filter(({ enabled }) => enabled)
    if (catalogue.isComplete) await prune(offers)
    const { packages: installed = [] } = await apiService.officialPackageList()
    const asked = run.packageId ? offers.filter(({ packageId }) => packageId === run.packageId) : offers
    const { wanted, upToDate } = planSync(asked, installed, run.manual || run.repairEmptyCatalog)
    // Whoever asks by hand gets everything anew, and hears only of what is
    const news = run.packageId ? wanted : planSync(asked, installed, run.repairEmptyCatalog).wanted
    this.#catalogue.remotePackages = wanted
    if (wanted.length > 0) this.#show(updateFoundText(wanted, installed), 32)
    if (!run.manual) await this.#storage.confirmLowStorageAutoDownload(wanted.length)

    const { downloaded, failed } = await this.#download(wanted)
    if (failed.length > 0) {
      console.warn('[LivePresets] Some packages were not downloaded:', failed)
      showWarning(i18n.t('livePresets.remotePartialFailed', { count: failed.length }))
    }
    this.#catalogue.remotePackages = offers.filter(offer =>
      failed.some(({ packageId }) => packageId === offer.packageId),
    )
    const isNew = ({ packageId }: { readonly packageId: string }) => news.some(offer => offer.packageId === packageId)
    await this.#showOutcome(downloaded.length, downloaded.filter(isNew).length, run)
    const skipped = upToDate.map(offer => ({ ...markOf(offer), reason: 'up_to_date' as const }))
    return {
      success: true,
      catalogUrl: catalogue.catalogUrl,
      packages: offers,
      downloaded,
      skipped,
      failed,
      downloadedCount: downloaded.length,
      skippedCount: skipped.length,
      failedCount: failed.length,
    }
  }

  /** One after the other. A full disk is a reason to offer another place, once; any other failure only costs its package. */
  async #download(wanted: readonly CatalogueEntry[]) {
    const downloaded: (StoredPackage | CatalogueEntry)[] = []
    const failed: FailedPackage[] = []
    let hasOfferedPlace = false
    for (const [index, offer] of wanted.entries()) {
      const title = offer.title || offer.packageId
      const counts = { current: index + 1, total: wanted.length, title }
      const request = { package: offer, timeout: 600, edition: features.getEdition() }
      this.#show(i18n.t('livePresets.downloadingPackageProgress', counts), progressBefore(index, wanted.length))
      let result = await apiService.officialRemotePackageDownload(request)
      if (!result.success && result.code === 'LIVE_PRESET_DISK_SPACE_LOW' && !hasOfferedPlace) {
        hasOfferedPlace = true
        if (await this.#storage.offerStorageChange(result)) {
          result = await apiService.officialRemotePackageDownload(request)
        }
      }
      if (result.success) downloaded.push(result.package ?? offer)
      else failed.push({ ...markOf(offer), error: result.error || result.message || 'download failed' })
    }
    return { downloaded, failed }
  }

  async #showOutcome(count: number, newCount: number, { manual, packageId }: SyncRun): Promise<void> {
    this.#catalogue.tellOthers()
    if (count > 0) this.#show(i18n.t('livePresets.downloadedReplacingCache', { count }), 85)
    else this.#show(i18n.t('livePresets.remoteAlreadyLatestRefreshing'), 100)
    await this.#catalogue.load({ skipRemoteSync: true, tellsOfGone: true })
    if (count > 0) {
      await this.warmupOfficialPackageAssets(92)
      this.#show(i18n.t('livePresets.officialUpdateComplete'), 100)
    }
    if (manual && newCount > 0) showSuccess(i18n.t('livePresets.remoteUpdated', { count: newCount }))
    else if (manual && !packageId) showSuccess(i18n.t('livePresets.remoteAlreadyLatest'))
  }

  async warmupOfficialPackageAssets(progress = 90): Promise<unknown> {
    if (!this.#warmup.running && !this.#catalogue.hasLocalOfficialPresets()) return undefined
    const warmup = this.#warmup.run(async () => {
      this.#view.render()
      this.#show(i18n.t('livePresets.preparingOfficialAssets'), progress)
      return this.#work.warmUpBackgrounds().catch(error => console.error('[LivePresets] warm-up:', error))
    })
    const result = await warmup
    this.#view.render()
    return result
  }

  showEmptyCatalogSyncWarning(result: unknown): void {
    if (this.#catalogue.hasLocalOfficialPresets() || Date.now() - emptyCatalogWarningAt < 5000) return
    emptyCatalogWarningAt = Date.now()
    showWarning(i18n.t('livePresets.emptyAutoSyncFailed'))
    console.warn('[LivePresets] There is no preset after a synchronisation:', result)
  }

  #show(message: string, progress: number): void {
    this.#view.setLoading(true, message, { progress, nonBlocking: true })
  }
}

/** Two page objects must not say the same thing twice. */
let emptyCatalogWarningAt = Number.NEGATIVE_INFINITY

/** The release's catalogue first; the file servers stand in for it. */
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

/** What stays too long does no harm. */
async function prune(offers: readonly CatalogueEntry[]): Promise<void> {
  const request = { packages: offers, edition: features.getEdition() }
  const { success, prunedCount, pruned, error } = await apiService.officialRemotePrune(request)
  if (!success) console.warn('[LivePresets] prune:', error)
  else if (prunedCount) console.log('[LivePresets] Removed packages that are no longer published:', pruned)
}

function updateFoundText(wanted: readonly CatalogueEntry[], installed: readonly StoredPackage[]): string {
  const [first] = wanted
  const before = installed.find(({ packageId }) => packageId.trim() === first?.packageId.trim())
  return i18n.t(wanted.length > 1 ? 'livePresets.officialUpdatesFound' : 'livePresets.officialUpdateFound', {
    count: wanted.length,
    title: first?.title || first?.packageId || i18n.t('livePresets.officialPackage'),
    from: before?.version || i18n.t('livePresets.notInstalled'),
    to: first?.version || i18n.t('livePresets.latest'),
  })
}

function markOf({ packageId, version, sha256 }: CatalogueEntry): OfferMark {
  return { packageId, version, sha256 }
}

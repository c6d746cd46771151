import { type Answer, errorText } from '../../../../shared/results.ts'
import type {
  CatalogueEntry,
  LivePresetSummary,
  PackageSummary,
  PresetList,
  StoragePlace,
} from '../../../bridge/live-presets.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showNoChange, showSuccess } from '../../utils/toast.ts'
import { type AssetRegistry, attachRegistryToLivePreset, buildAssetRegistry } from './asset-registry.ts'
import { tellOfGonePresets } from './gone-presets.ts'
import type { PresetsView, PresetsWork } from './page-parts.ts'
import { forgetPresetWorkflows } from './show/preset-workflows.ts'
import { agreesAboutStore } from './store-question.ts'

/** Keeps the packages in step with those that are published. */
export interface Syncing {
  readonly isSyncing: boolean
  autoSyncRemotePackages(options: { readonly reason: string; readonly repairEmptyCatalog: boolean }): Promise<unknown>
  showEmptyCatalogSyncWarning(result: unknown): void
}

export interface LoadOptions {
  /** The cards can be used meanwhile. */
  readonly nonBlocking?: boolean
  readonly skipRemoteSync?: boolean
  /** Packages have come or gone: the user learns which presets he has no longer. */
  readonly tellsOfGone?: boolean
}

const freshFor = 5 * 60_000

/** Whoever has read the store. Each page has a catalogue of its own, and any of them may change what lies there. */
const readers = new Set<PresetCatalogue>()

/** The installed live presets as one page object knows them. */
export class PresetCatalogue {
  livePresets: readonly LivePresetSummary[] = []
  packages: readonly PackageSummary[] = []
  /** Packages that are published, and still to be downloaded. */
  remotePackages: readonly CatalogueEntry[] = []
  assetRegistry: AssetRegistry = new Map()
  storageInfo: StoragePlace | null = null
  /** Set once both exist. */
  sync: Syncing | undefined
  readonly #view: PresetsView
  readonly #work: PresetsWork
  #lastLoadedAt = 0
  #firstLoad: Promise<void> | null = null
  #hasBegun = false

  constructor(view: PresetsView, work: PresetsWork) {
    this.#view = view
    this.#work = work
  }

  /** Called each time the page opens. */
  async open(): Promise<void> {
    if (this.#hasBegun) return this.refreshIfStale()
    this.#hasBegun = true
    this.#firstLoad = this.load()
    await this.#firstLoad
    this.#firstLoad = null
  }

  async refreshIfStale({ maxAgeMs = freshFor, ...options }: LoadOptions & { readonly maxAgeMs?: number } = {}) {
    if (this.#firstLoad) return this.#firstLoad
    if (Date.now() - this.#lastLoadedAt < Math.max(0, maxAgeMs)) return this.#view.render()
    return this.load(options)
  }

  async load(options: LoadOptions = {}): Promise<void> {
    this.#view.setLoading(true, i18n.t('livePresets.loading'), { nonBlocking: options.nonBlocking === true })
    try {
      const { list, storageInfo } = await this._fetchLivePresetData()
      this.storageInfo = storageInfo
      this.#view.renderStorageInfo()
      const before = this.livePresets
      this._applyLivePresetData(list)
      if (options.tellsOfGone && list.success) tellOfGonePresets(before, this.livePresets)
      this.#view.render()
      this.#lastLoadedAt = Date.now()
      if (!options.skipRemoteSync) await this.#syncAfterLoad()
    } catch (error) {
      console.error('[LivePresets] load:', error)
      this.#view.showError(errorText(error) || i18n.t('livePresets.loadFailed'))
    } finally {
      // a running synchronisation has the status row to itself
      if (!this.sync?.isSyncing) this.#view.setLoading(false)
    }
  }

  /** A failed reading gives empty lists, so that the next synchronisation fetches everything. */
  async _fetchLivePresetData(): Promise<{
    readonly list: Answer<PresetList>
    readonly storageInfo: StoragePlace | null
  }> {
    const [list, storage] = await Promise.all([apiService.officialLivePresetList(), apiService.officialStorageInfo()])
    return { list, storageInfo: storage.success ? storage : null }
  }

  _applyLivePresetData({ livePresets = [], packages = [], assetRegistry = [] }: Partial<PresetList>): void {
    readers.add(this)
    forgetPresetWorkflows()
    this.packages = packages
    this.assetRegistry = buildAssetRegistry(assetRegistry, packages)
    this.livePresets = livePresets.map(preset => attachRegistryToLivePreset(preset, this.assetRegistry))
  }

  /** After a change of the store: the other pages know files that may be gone. */
  tellOthers(): void {
    for (const other of readers) {
      if (other !== this) void other.load({ nonBlocking: true, skipRemoteSync: true })
    }
  }

  /** Its page is gone. */
  destroy(): void {
    readers.delete(this)
  }

  /** Packages without a preset that can be used count as none: a broken first download must be repaired. */
  hasLocalOfficialPresets(): boolean {
    return this.livePresets.some(({ isDamaged }) => !isDamaged)
  }

  async clearLocalPackages(): Promise<void> {
    const isSure = { art: 'spot-parcel.svg', look: 'btn-danger' } as const
    if (!(await agreesAboutStore(i18n.t('livePresets.clearConfirm'), isSure))) return
    this.#view.setLoading(true, i18n.t('livePresets.clearingLocalPackages'), { progress: 45 })
    try {
      const result = await apiService.officialPackageClear()
      this.tellOthers()
      if (!result.success) {
        // All but the one that plays may be gone
        await this.load({ skipRemoteSync: true })
        return this.#view.showError(result.error || i18n.t('livePresets.clearFailed'))
      }
      this._applyLivePresetData({})
      this.remotePackages = []
      this.#view.render()
      const { clearedCount: count } = result
      if (count > 0) showSuccess(i18n.t('livePresets.clearSuccess', { count }))
      else showNoChange(i18n.t('livePresets.nothingToClear'))
    } finally {
      this.#view.setLoading(false)
    }
  }

  /** The user chooses the file. */
  async importPackage(): Promise<void> {
    this.#view.setLoading(true, i18n.t('livePresets.importingPackage'))
    try {
      const result = await importChosen()
      if (!result.success) {
        if (!result.cancelled) this.#view.showError(result.error || i18n.t('livePresets.importFailed'))
        return
      }
      this.tellOthers()
      await this.load({ tellsOfGone: true })
      const { total } = await this.#work.installBackgrounds(this.livePresets)
      const text = total > 0 ? 'livePresets.importedWithAssets' : 'livePresets.importSuccess'
      showSuccess(i18n.t(text, { count: total }))
    } catch (error) {
      this.#view.showError(errorText(error) || i18n.t('livePresets.importFailed'))
    } finally {
      this.#view.setLoading(false)
    }
  }

  async #syncAfterLoad(): Promise<void> {
    if (this.hasLocalOfficialPresets()) {
      void this.sync?.autoSyncRemotePackages({ reason: 'load', repairEmptyCatalog: false })
      return
    }
    const result = await this.sync?.autoSyncRemotePackages({ reason: 'load', repairEmptyCatalog: true })
    if (!this.hasLocalOfficialPresets()) this.sync?.showEmptyCatalogSyncWarning(result)
  }
}

/** An older version takes the place of a newer one only when the user says so. */
async function importChosen() {
  const result = await apiService.officialPackageImport({
    title: i18n.t('livePresets.importDialogTitle'),
    keepsNewer: true,
  })
  if (result.code !== 'LIVE_PRESET_OLDER') return result
  const { packagePath, title = '', version = '', installedVersion = '' } = result
  const question = i18n.t('livePresets.importOlder', { title, version, installedVersion })
  const agrees = await agreesAboutStore(question, { art: 'spot-parcel.svg' })
  return agrees ? apiService.officialPackageImport({ packagePath }) : { ...result, cancelled: true }
}

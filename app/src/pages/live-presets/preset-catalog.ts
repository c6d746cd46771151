import { type Answer, errorText } from '../../../../shared/results.ts'
import type {
  CatalogEntry,
  LivePresetSummary,
  PackageSummary,
  PresetList,
  StoragePlace,
} from '../../../bridge/live-presets.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showNoChange, showSuccess, showWarning } from '../../utils/toast.ts'
import { type AssetRegistry, attachRegistryToLivePreset, buildAssetRegistry } from './asset-registry.ts'
import { confirmStoreChange } from './confirm-store-change.ts'
import type { PresetsView, PresetTasks } from './page-parts.ts'
import { warnAboutRemovedPresets } from './removed-presets.ts'
import { clearWorkflowCache } from './show/preset-workflows.ts'

/** Downloads new versions of the published packages. */
export interface CatalogSync {
  readonly isSyncing: boolean
  autoSyncRemotePackages(options: { readonly reason: string; readonly repairEmptyCatalog: boolean }): Promise<unknown>
  showEmptyCatalogSyncWarning(result: unknown): void
}

export interface LoadOptions {
  /** Keeps the cards usable while the presets are loading. */
  readonly nonBlocking?: boolean
  readonly skipRemoteSync?: boolean
  /** True after packages were added or removed: the user is told which presets are gone. */
  readonly warnsAboutRemoved?: boolean
}

const maxListAgeMs = 5 * 60_000

/** All catalogs that have read the package store. Each page has its own, and any of them can change the store. */
const openCatalogs = new Set<PresetCatalog>()

/** Returns the installed live presets. Null until a page has read them. */
export function listedPresets(): readonly LivePresetSummary[] | null {
  const [catalog] = openCatalogs
  return catalog?.livePresets ?? null
}

/** The installed live presets, as one page knows them. */
export class PresetCatalog {
  livePresets: readonly LivePresetSummary[] = []
  packages: readonly PackageSummary[] = []
  /** Published packages that are still to be downloaded. */
  remotePackages: readonly CatalogEntry[] = []
  assetRegistry: AssetRegistry = new Map()
  storageInfo: StoragePlace | null = null
  /** Set by `RemoteSync`, which needs the catalog first. */
  sync: CatalogSync | undefined
  readonly #view: PresetsView
  readonly #tasks: PresetTasks
  #lastLoadedAt = 0
  #firstLoad: Promise<void> | null = null
  #wasOpened = false

  constructor(view: PresetsView, tasks: PresetTasks) {
    this.#view = view
    this.#tasks = tasks
  }

  /** Loads the presets, or refreshes them if they are old. Called each time the page opens. */
  async open(): Promise<void> {
    if (this.#wasOpened) return this.refreshIfStale()
    this.#wasOpened = true
    this.#firstLoad = this.load()
    await this.#firstLoad
    this.#firstLoad = null
  }

  async refreshIfStale({ maxAgeMs = maxListAgeMs, ...options }: LoadOptions & { readonly maxAgeMs?: number } = {}) {
    if (this.#firstLoad) return this.#firstLoad
    if (Date.now() - this.#lastLoadedAt < Math.max(0, maxAgeMs)) return this.#view.render()
    return this.load(options)
  }

  async load(options: LoadOptions = {}): Promise<void> {
    this.#view.setLoading(true, i18n.t('livePresets.loading'), { nonBlocking: options.nonBlocking === true })
    try {
      const { list, storageInfo } = await this._fetchLivePresetData()
      this.storageInfo = storageInfo ?? this.storageInfo
      this.#view.renderStorageInfo()
      if (!list.success) return this.#showFailure(reasonOf(list))
      const before = this.livePresets
      this._applyLivePresetData(list)
      if (options.warnsAboutRemoved) warnAboutRemovedPresets(before, this.livePresets)
      this.#view.render()
      this.#lastLoadedAt = Date.now()
      if (!options.skipRemoteSync) await this.#syncAfterLoad()
    } catch (error) {
      this.#showFailure(errorText(error))
    } finally {
      // A running sync still uses the status row
      if (!this.sync?.isSyncing) this.#view.setLoading(false)
    }
  }

  /** Shows why loading failed. Presets that are on the page stay, since their packages may be intact. */
  #showFailure(reason: string): void {
    console.error('[LivePresets] load:', reason)
    const message = reason || i18n.t('livePresets.loadFailed')
    if (this.livePresets.length > 0) showWarning(message)
    else this.#view.showError(message)
  }

  async _fetchLivePresetData(): Promise<{
    readonly list: Answer<PresetList>
    readonly storageInfo: StoragePlace | null
  }> {
    const [list, storage] = await Promise.all([apiService.officialLivePresetList(), apiService.officialStorageInfo()])
    return { list, storageInfo: storage.success ? storage : null }
  }

  _applyLivePresetData({ livePresets = [], packages = [], assetRegistry = [] }: Partial<PresetList>): void {
    openCatalogs.add(this)
    clearWorkflowCache()
    this.packages = packages
    this.assetRegistry = buildAssetRegistry(assetRegistry, packages)
    this.livePresets = livePresets.map(preset => attachRegistryToLivePreset(preset, this.assetRegistry))
  }

  /**
   * Reloads the presets of the other pages. Call this after each change of the store, since they may list deleted
   * files.
   */
  reloadOtherPages(): void {
    for (const other of openCatalogs) {
      if (other !== this) void other.load({ nonBlocking: true, skipRemoteSync: true })
    }
  }

  /** Call this when the page is removed. */
  destroy(): void {
    openCatalogs.delete(this)
  }

  /**
   * Returns true if at least one preset can be used. Damaged packages don't count, so that a broken first download is
   * repaired.
   */
  hasLocalOfficialPresets(): boolean {
    return this.livePresets.some(({ isDamaged }) => !isDamaged)
  }

  async clearLocalPackages(): Promise<void> {
    const dialogLook = { art: 'spot-parcel.svg', look: 'btn-danger' } as const
    if (!(await confirmStoreChange(i18n.t('livePresets.clearConfirm'), dialogLook))) return
    this.#view.setLoading(true, i18n.t('livePresets.clearingLocalPackages'), { progress: 45 })
    try {
      const result = await apiService.officialPackageClear()
      this.reloadOtherPages()
      if (!result.success) {
        // All packages except a playing one may be deleted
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

  /** Lets the user choose a package file, and imports it. */
  async importPackage(): Promise<void> {
    this.#view.setLoading(true, i18n.t('livePresets.importingPackage'))
    try {
      const result = await importChosenFile()
      if (!result.success) {
        if (!result.cancelled) this.#view.showError(result.error || i18n.t('livePresets.importFailed'))
        return
      }
      this.reloadOtherPages()
      await this.load({ warnsAboutRemoved: true })
      await this.#tasks.installBackgrounds(this.livePresets)
      const { packageId } = result.package
      const count = this.packages.find(each => each.packageId === packageId)?.assets.length ?? 0
      const text = count > 0 ? 'livePresets.importedWithAssets' : 'livePresets.importSuccess'
      showSuccess(i18n.t(text, { count }))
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

/** Imports the chosen package. Asks before it replaces a newer version. */
async function importChosenFile() {
  const result = await apiService.officialPackageImport({
    title: i18n.t('livePresets.importDialogTitle'),
    keepsNewer: true,
  })
  if (result.code !== 'LIVE_PRESET_OLDER') return result
  const { packagePath, title = '', version = '', installedVersion = '' } = result
  const question = i18n.t('livePresets.importOlder', { title, version, installedVersion })
  const agrees = await confirmStoreChange(question, { art: 'spot-parcel.svg' })
  return agrees ? apiService.officialPackageImport({ packagePath }) : { ...result, cancelled: true }
}

import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { VtsPathValidation } from '../../../bridge/vts-folder.ts'
import { Generation, type Run } from '../../../shared/async/generation.ts'
import { errorText } from '../../../shared/results.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelsLoadCachedEntries, modelsSaveCachedEntries } from './catalogue-cache.ts'
import { modelsMergeLocalScanWithVisibleState } from './catalogue-merge.ts'
import { takeFolder, validateFolder } from './vts-folder.ts'

export type RefreshResult =
  | { readonly success: true; readonly result: readonly ModelCatalogEntry[] }
  | { readonly success: false; readonly skipped: true }
  | { readonly success: false; readonly error: string; readonly keptCached: true }

/** The VTube Studio folder in use and the models in it. What shows them is left to the page. */
export abstract class ModelCatalogue {
  /** In the order of the cards. */
  models: readonly ModelCatalogEntry[] = []
  /** False while there is nothing to say about the folder yet. */
  hasScanned = false
  /** Why the last scan has nothing to show. */
  scanFailure = ''
  #vtsPath: string | null = null
  readonly #scans = new Generation()

  abstract renderModelList(): void
  abstract updateVtsPathDisplay(): void

  get vtsPath(): string | null {
    return this.#vtsPath
  }

  /** The models of one folder must never be taken for those of another. */
  set vtsPath(folder: string | null) {
    if (folder === this.#vtsPath) return
    this.#vtsPath = folder
    this.#scans.cancel()
    this.models = []
    this.hasScanned = false
    this.scanFailure = ''
  }

  /** The folder at start: the saved one, mended if need be, or one that is found. */
  async loadVtsPath(): Promise<void> {
    const saved = configService.getVtsPath()
    if (saved) {
      this.vtsPath = saved
      this.updateVtsPathDisplay()
      this.#showCachedEntries()
      const verdict = await validateFolder(saved)
      if (isRefusal(verdict)) return this.#useNoFolder()
      if (verdict.valid && verdict.fixed) takeFolder(this, verdict.path)
    } else {
      const found = await apiService.detectVts()
      if (!found.success || !found.path) return this.#useNoFolder()
      takeFolder(this, found.path)
    }
    await this.refreshModels()
  }

  /** The user's choice of another folder. */
  async selectVtsDirectory(): Promise<void> {
    if (this.vtsPath) {
      const chosen = await apiService.selectVtsDir(features.isGlobal())
      if (!chosen) return
      takeFolder(this, chosen)
    }
    const verdict = await validateFolder(this.vtsPath ?? '')
    if (isRefusal(verdict)) return this.#useNoFolder()
    if (verdict.valid && verdict.path) takeFolder(this, verdict.path)
    await this.refreshModels()
  }

  /** Shows what is known of the folder at once, then what a scan finds. Only the newest scan counts. */
  async refreshModels(): Promise<RefreshResult | undefined> {
    const folder = this.vtsPath
    if (!folder) {
      this.#useNoFolder()
      return
    }
    const scan = this.#scans.begin()
    this.scanFailure = ''
    if (this.models.length === 0 && !this.#showCachedEntries()) {
      this.hasScanned = false
      this.renderModelList()
    }
    try {
      const result = await apiService.scanModelCatalog(folder, features.isGlobal())
      if (!scan.current) return { success: false, skipped: true }
      console.log('[Models]', result.length)
      // A scan that failed comes as an empty list
      if (result.length > 0) this.models = modelsMergeLocalScanWithVisibleState(result, this.models)
      this.hasScanned = true
      this.renderModelList()
      await this.#keepForNextStart(folder)
      return { success: true, result }
    } catch (error) {
      return this.#reportFailure(scan, errorText(error))
    }
  }

  /** A list that is on screen stays. */
  #reportFailure(scan: Run, reason: string): RefreshResult | undefined {
    if (!scan.current) return { success: false, skipped: true }
    console.error('[Models] refresh:', reason)
    this.hasScanned = true
    this.scanFailure = reason
    this.renderModelList()
    if (this.models.length === 0) return
    showWarning(i18n.t('models.refreshFailedKeepCached', { reason }))
    return { success: false, error: reason, keptCached: true }
  }

  #useNoFolder(): void {
    if (this.vtsPath) takeFolder(this, null)
    this.hasScanned = true
    this.renderModelList()
  }

  #showCachedEntries(): boolean {
    const entries = this.vtsPath ? modelsLoadCachedEntries(this.vtsPath) : []
    if (entries.length === 0) return false
    this.models = entries
    this.hasScanned = true
    this.renderModelList()
    return true
  }

  /** Writing a long list takes as long as drawing it, so it waits until the cards are there. */
  async #keepForNextStart(folder: string): Promise<void> {
    const { models } = this
    if (models.length === 0) return
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }))
    modelsSaveCachedEntries(folder, models)
  }
}

/** The user was asked and found no VTube Studio. A check that could not be made says nothing about the folder. */
function isRefusal(verdict: VtsPathValidation): boolean {
  if (verdict.valid) return false
  if (verdict.cancelled || !verdict.error) return true
  console.warn('[Models] the folder could not be checked:', verdict.error)
  return false
}

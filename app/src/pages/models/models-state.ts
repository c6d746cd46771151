import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import { delay } from '../../../../shared/async/time-limit.ts'
import { isRecord } from '../../../../shared/records.ts'
import { errorText } from '../../../../shared/results.ts'
import type { VtsPathValidation } from '../../../bridge/vts-folder.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { storeVtsFolder } from '../settings/windows-startup.ts'
import { type Entries, modelsLoadCachedEntries, modelsSaveCachedEntries } from './catalog-cache.ts'
import { modelsMergeLocalScanWithVisibleState } from './catalog-merge.ts'
import type { ModelsPage } from './models-page.ts'

/** The part of the models page that choosing a folder and scanning it use. */
export type CataloguePage = Pick<
  ModelsPage,
  | 'vtsPath'
  | 'models'
  | 'modelsFolder'
  | 'hasScanned'
  | 'scanFailure'
  | '_refreshedOnLoad'
  | '_modelsRequestToken'
  | 'updateVtsPathDisplay'
  | 'renderModelList'
  | 'refreshModels'
  | 'namesRunningWork'
>

export type RefreshResult =
  | { readonly success: true; readonly result: Entries }
  | { readonly success: false; readonly skipped: true }
  | { readonly success: false; readonly error: string; readonly keptCached: true }

/**
 * Loads the saved VTube Studio folder at the start and has its path checked and corrected. Without a saved one, the
 * backend searches for it.
 */
export async function modelsLoadVtsPath(page: CataloguePage): Promise<void> {
  const saved = configService.getVtsPath()
  page.vtsPath = saved || null
  page.updateVtsPathDisplay()
  showKnownModels(page)
  if (saved) {
    const verdict = await apiService.validateAndFixVtsPath(saved, features.isGlobal())
    // The user may have chosen another folder while the check waited for their answer
    if (page.vtsPath !== saved) return
    // Keep the folder while its disk is disconnected, even if the user chooses no other
    const mayReturn = !verdict.valid && verdict.mayReturn
    if (foundNoVts(verdict) && !mayReturn) return useNoFolder(page)
    if (verdict.valid && verdict.fixed && verdict.path) useFolder(page, verdict.path)
  } else {
    const found = await apiService.detectVts()
    if (page.vtsPath) return
    if (!found.success || !found.path) return useNoFolder(page)
    useFolder(page, found.path)
  }
  await page.refreshModels()
}

/** Lets the user choose another folder. A second click is ignored while the dialog is open. */
export async function modelsSelectVtsDirectory(page: CataloguePage): Promise<void> {
  if (folderChoice.running) return
  if (await folderChoice.run(() => chooseFolder(page))) await page.refreshModels()
}
const folderChoice = new SingleFlight<boolean>()

/** True when there is a folder to scan. If the user cancels, the old folder stays. */
async function chooseFolder(page: CataloguePage): Promise<boolean> {
  if (page.namesRunningWork()) return false
  const before = page.vtsPath
  if (before) {
    const chosen = await apiService.selectVtsDir(features.isGlobal())
    // A launch may have begun while the dialog was open
    if (!chosen || page.namesRunningWork()) return false
    showFolder(page, chosen)
  }
  const folder = page.vtsPath
  const verdict = await apiService.validateAndFixVtsPath(folder, features.isGlobal())
  if (page.vtsPath !== folder) return false
  if (isVtsDiskAway(verdict)) showWarning(i18n.t('vts.diskAway'))
  if (!foundNoVts(verdict)) useFolder(page, (verdict.valid && verdict.path) || folder)
  else if (before) showFolder(page, before)
  else useNoFolder(page)
  return page.vtsPath !== null
}

/** Shows the stored list of the folder, then the result of a new scan. Only the newest scan counts. */
export async function modelsRefreshModels(page: CataloguePage): Promise<RefreshResult | undefined> {
  page._refreshedOnLoad = true
  const folder = page.vtsPath
  if (!folder) {
    page.hasScanned = true
    page.renderModelList()
    return
  }
  page._modelsRequestToken += 1
  const token = page._modelsRequestToken
  const isCurrent = () => token === page._modelsRequestToken && folder === page.vtsPath
  page.scanFailure = ''
  showKnownModels(page)
  try {
    const result = await apiService.scanModelCatalog(folder, features.isGlobal())
    // Parsing a long answer has taken most of this frame
    await delay(0)
    if (!isCurrent()) return { success: false, skipped: true }
    console.log('[Models]', result.length)
    const found = modelsMergeLocalScanWithVisibleState(result.filter(isRecord), page.models)
    // Keep the list if the scan finds no models: VTube Studio may be in the middle of a move or an installation
    if (found.length > 0) page.models = found
    page.hasScanned = true
    page.renderModelList()
    await cacheForNextStart(folder, page.models)
    return { success: true, result }
  } catch (error) {
    return isCurrent() ? reportFailure(page, errorText(error)) : { success: false, skipped: true }
  }
}

/** Shows why a scan failed. A list that is already shown stays. */
function reportFailure(page: CataloguePage, reason: string): RefreshResult | undefined {
  console.error('[Models] refresh:', reason)
  page.hasScanned = true
  page.scanFailure = reason
  page.renderModelList()
  if (page.models.length === 0) return
  showWarning(i18n.t('models.refreshFailedKeepCached', { reason }))
  return { success: false, error: reason, keptCached: true }
}

/** Switches to a folder and stores it for the next start. */
function useFolder(page: CataloguePage, folder: string | null): void {
  void storeVtsFolder(folder ?? '')
  showFolder(page, folder)
}

function showFolder(page: CataloguePage, folder: string | null): void {
  page.vtsPath = folder
  page.updateVtsPathDisplay()
  showKnownModels(page)
}

function useNoFolder(page: CataloguePage): void {
  if (page.vtsPath) useFolder(page, null)
  page.hasScanned = true
  page.renderModelList()
}

/** Shows the stored list of the folder until it is scanned. The models of another folder are removed first. */
function showKnownModels(page: CataloguePage): void {
  if (page.modelsFolder !== page.vtsPath) page.models = []
  page.modelsFolder = page.vtsPath
  if (page.models.length > 0 || modelsShowCachedEntries(page)) return
  page.hasScanned = false
  page.renderModelList()
}

function modelsShowCachedEntries(page: CataloguePage): boolean {
  const entries = modelsLoadCachedEntries(page.vtsPath)
  if (entries.length === 0) return false
  page.models = entries
  page.hasScanned = true
  page.renderModelList()
  return true
}

/**
 * Stores the list for the next start. This waits until the cards are shown, since writing a long list takes as long as
 * rendering it.
 */
async function cacheForNextStart(folder: string, models: Entries): Promise<void> {
  if (models.length === 0) return
  await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }))
  // Not awaited: shrinking hundreds of icons takes long
  void modelsSaveCachedEntries(folder, models)
}

/** True when the disk with the folder is disconnected, and the user doesn't know yet. */
export function isVtsDiskAway(verdict: VtsPathValidation): boolean {
  return !verdict.valid && verdict.mayReturn === true && !verdict.cancelled
}

/**
 * True when the folder holds no VTube Studio and the user chose no other. False when the check itself has failed, which
 * says nothing about the folder.
 */
function foundNoVts(verdict: VtsPathValidation): boolean {
  if (verdict.valid) return false
  if (verdict.cancelled || !verdict.error) return true
  console.warn('[Models] the folder could not be checked:', verdict.error)
  return false
}

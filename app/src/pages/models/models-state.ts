import type { VtsPathValidation } from '../../../bridge/vts-folder.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelsLoadCachedEntries, modelsSaveCachedEntries } from './catalogue-cache.ts'
import { modelsMergeLocalScanWithVisibleState } from './catalogue-merge.ts'
import type { ModelsPage } from './models-page.ts'
import { takeFolder, validateFolder } from './vts-folder.ts'

/** The folder at start: the saved one, mended if need be, or one that is found. */
export async function modelsLoadVtsPath(page: ModelsPage): Promise<void> {
  const saved = configService.getVtsPath()
  if (!saved) return detectFolder(page)

  page.vtsPath = saved
  page.updateVtsPathDisplay()
  showCachedEntries(page)
  const verdict = await validateFolder(saved)
  if (isRefusal(verdict)) return useNoFolder(page)
  if (verdict.valid && verdict.fixed) takeFolder(page, verdict.path)
  await page.refreshModels()
}

async function detectFolder(page: ModelsPage): Promise<void> {
  const found = await apiService.detectVts()
  if (!found.success || !found.path) return useNoFolder(page)
  takeFolder(page, found.path)
  await page.refreshModels()
}

/** The user's choice of another folder. */
export async function modelsSelectVtsDirectory(page: ModelsPage): Promise<void> {
  if (page.vtsPath) {
    const chosen = await apiService.selectVtsDir(features.isGlobal())
    if (!chosen) return
    takeFolder(page, chosen)
  }
  const verdict = await validateFolder(page.vtsPath ?? '')
  if (isRefusal(verdict)) {
    if (page.vtsPath) useNoFolder(page)
    return
  }
  if (verdict.valid && verdict.path !== page.vtsPath) takeFolder(page, verdict.path)
  await page.refreshModels()
}

/** The user was asked and found no VTube Studio. A check that could not be made says nothing about the folder. */
function isRefusal(verdict: VtsPathValidation): boolean {
  if (verdict.valid) return false
  if (verdict.cancelled || !verdict.error) return true
  console.warn('[Models] the folder could not be checked:', verdict.error)
  return false
}

function useNoFolder(page: ModelsPage): void {
  if (page.vtsPath) takeFolder(page, null)
  page.hasScanned = true
  page.updateVtsPathDisplay()
  page.renderModelList()
}

export function modelsUpdateVtsPathDisplay({ vtsPath, elements }: ModelsPage): void {
  const folder = vtsPath || `${i18n.t('models.vtsNotSet')} ${i18n.t('models.selectHint')}`
  elements.vtsPathDisplay.textContent = `${i18n.t('models.vtsPath')}: ${folder}`
  elements.vtsPathDisplay.title = vtsPath ?? ''
}

export type RefreshResult =
  | { readonly success: true; readonly result: readonly unknown[] }
  | { readonly success: false; readonly skipped: true }
  | { readonly success: false; readonly error: string; readonly keptCached: true }

/** Shows what is known of the folder at once, then what a scan finds. Only the newest scan counts. */
export async function modelsRefreshModels(page: ModelsPage): Promise<RefreshResult | undefined> {
  const folder = page.vtsPath
  if (!folder) {
    page.hasScanned = true
    page.renderModelList()
    return
  }
  const scan = page.scans.begin()
  page.scanFailure = ''
  if (!showCachedEntries(page) && page.models.length === 0) {
    page.hasScanned = false
    page.renderModelList()
  }
  try {
    const found = await apiService.scanModelCatalog(folder, features.isGlobal())
    if (!scan.current) return { success: false, skipped: true }
    console.log('[Models]', found.length)
    // A scan that failed comes as an empty list
    if (found.length > 0) page.models = modelsMergeLocalScanWithVisibleState(found, page.models)
    page.hasScanned = true
    page.renderModelList()
    await keepForNextStart(folder, page.models)
    return { success: true, result: found }
  } catch (error) {
    if (!scan.current) return { success: false, skipped: true }
    return reportFailure(page, errorText(error))
  }
}

/** Writing a long list takes as long as drawing it, so it has a turn of its own. */
async function keepForNextStart(folder: string, models: ModelsPage['models']): Promise<void> {
  if (models.length === 0) return
  await delay(0)
  modelsSaveCachedEntries(folder, models)
}

/** A list that is on screen stays. */
function reportFailure(page: ModelsPage, reason: string): RefreshResult | undefined {
  console.error('[Models] refresh:', reason)
  page.hasScanned = true
  if (page.models.length === 0) page.scanFailure = reason
  page.renderModelList()
  if (page.models.length === 0) return
  showWarning(i18n.t('models.refreshFailedKeepCached', { reason }))
  return { success: false, error: reason, keptCached: true }
}

function showCachedEntries(page: ModelsPage): boolean {
  if (!page.vtsPath || page.models.length > 0) return false
  const entries = modelsLoadCachedEntries(page.vtsPath)
  if (entries.length === 0) return false
  page.models = entries
  page.hasScanned = true
  page.renderModelList()
  return true
}

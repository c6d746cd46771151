import { errorText, failure, type Result } from '../../../../../shared/results.ts'
import { features } from '../../../config/features.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'
import { showWarning } from '../../../utils/toast.ts'
import { modelsPage } from '../../models/models-page.ts'
import { modelsHandleProjectionFileInUse } from '../../models/repair.ts'
import { modelsResultReason } from '../../models/result-reason.ts'

export interface RuntimeReadiness extends Result {
  /** Nothing had to be prepared. */
  readonly isUnchanged?: boolean
  readonly cancelled?: boolean
}

/** Brings up what shows encrypted models and protected assets to VTube Studio, where there are any. */
export async function ensureEncryptedRuntime(): Promise<RuntimeReadiness> {
  const folder = vtsFolder()
  if (!folder) return { success: true, isUnchanged: true }
  try {
    const status = await apiService.encryptedRuntimeStatus(folder)
    const hasAnything = status.has_encrypted_models || status.has_protected_assets
    if (!status.success || !hasAnything || (status.ready && !status.has_protected_assets)) {
      return { ...status, isUnchanged: true }
    }
    return await prepareRuntime(folder)
  } catch (error) {
    return failure(error)
  }
}

async function prepareRuntime(folder: string): Promise<RuntimeReadiness> {
  showLoading(i18n.t('cp.preparingEncryptedRuntime'))
  try {
    const result = await apiService.prepareEncryptedRuntime(
      folder,
      features.isGlobal(),
      configService.getUseSteamLaunch(),
      localStorage.getItem('slow_mode_enabled') === 'true',
    )
    if (!result.success && !modelsHandleProjectionFileInUse(modelsPage, result)) {
      showWarning(modelsResultReason(result) || i18n.t('cp.encryptedRuntimeFailed'))
    }
    return result
  } finally {
    hideLoading()
  }
}

/** The user said no, or no preparing will help: the panel works without. */
export function isNonBlockingRuntimeFailure({ cancelled, code }: RuntimeReadiness): boolean {
  return cancelled === true || code === 'ALL_DAT_CORRUPTED' || code === 'DECRYPT_FAILED'
}

/** Starts VTube Studio where it does not run. Tells `onFailure` why it did not come up. */
export async function ensureVtsStarted(onFailure: (reason: string, error: string) => void): Promise<void> {
  const folder = vtsFolder()
  if (!folder) return showWarning(i18n.t('models.pleaseSetVts'))
  showLoading(i18n.t('cp.startingVtsForControlPanel'))
  try {
    const result = await apiService.ensureVtsReady(folder, configService.getUseSteamLaunch(), features.isGlobal())
    if (result.success) return
    const reason = result.error || result.message || i18n.t('cp.startVtsFailed')
    showWarning(reason)
    onFailure('vts-launch-failed', reason)
  } catch (error) {
    onFailure('vts-launch-exception', errorText(error))
  } finally {
    hideLoading()
  }
}

function vtsFolder(): string {
  return modelsPage.vtsPath || configService.getVtsPath() || ''
}

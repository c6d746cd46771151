import type { VtsPathValidation } from '../../../bridge/vts-folder.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showError, showWarning } from '../../utils/toast.ts'
import type { LaunchPage } from './launch-page.ts'

/** Asks the main process, which looks for VTube Studio and asks the user when the folder is another one. */
export function validateFolder(folder: string): Promise<VtsPathValidation> {
  return apiService.validateAndFixVtsPath(folder, features.isGlobal())
}

/** Takes a folder into use, or none, and keeps that for the next start. */
export function takeFolder(page: Pick<LaunchPage, 'vtsPath' | 'updateVtsPathDisplay'>, folder: string | null): void {
  page.vtsPath = folder
  configService.setVtsPath(folder ?? '')
  page.updateVtsPathDisplay()
}

/** False when the launch cannot go on; the user knows why. A mended folder has its models read anew. */
export async function modelsValidateVtsPathBeforeLaunch(page: LaunchPage): Promise<boolean> {
  if (!page.vtsPath) {
    showWarning(i18n.t('models.pleaseSetVts'))
    return false
  }
  const verdict = await validateFolder(page.vtsPath)
  if (!verdict.valid) {
    if (verdict.error && !verdict.cancelled) showError(i18n.t('launch.broke', { reason: verdict.error }))
    return false
  }
  if (verdict.fixed && verdict.path) {
    takeFolder(page, verdict.path)
    await page.refreshModels()
  }
  return true
}

import { pageObjects } from '../../js/page-objects.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'

/** Windows starts the runtime with the settings of its last registration. False when it still has the old ones. */
export async function renewWindowsStartup(): Promise<boolean> {
  if (!configService.isRuntimeAutostartEnabled()) return true
  try {
    await pageObjects.globalModelOnboarding.setRuntimeAutostart(true)
    return true
  } catch (error) {
    console.warn('[Settings] Windows startup:', error)
    return false
  }
}

/** Wherever the folder is chosen: Windows starts the models of the new one. */
export async function storeVtsFolder(folder: string): Promise<void> {
  const isNew = folder !== (configService.getVtsPath() ?? '')
  configService.setVtsPath(folder)
  if (!isNew || !folder || (await renewWindowsStartup())) return
  showWarning(i18n.t('settings.vtsPathAutostartRefreshFailed'))
}

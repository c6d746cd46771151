import { pageObjects } from '../../js/page-objects.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'

/**
 * Registers Light Mode in Windows again, since Windows keeps the settings and the program path of the last
 * registration. Turns it off in the launcher, too, if the user has switched it off in Windows. Shows a warning when that
 * fails.
 */
export async function renewWindowsStartup(failureText = 'settings.autostartRefreshFailed'): Promise<void> {
  if (!configService.isRuntimeAutostartEnabled()) return
  try {
    await pageObjects.globalModelOnboarding.setRuntimeAutostart(true, { isRenewal: true })
  } catch (error) {
    console.warn('[Settings] Windows startup:', error)
    showWarning(i18n.t(failureText))
  }
}

/** Stores the VTube Studio folder. If Light Mode is on, Windows uses the new folder too. */
export async function storeVtsFolder(folder: string): Promise<void> {
  const isNew = folder !== (configService.getVtsPath() ?? '')
  configService.setVtsPath(folder)
  if (isNew && folder) await renewWindowsStartup('settings.vtsPathAutostartRefreshFailed')
}

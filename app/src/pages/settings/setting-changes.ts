/*
 * Applies changes of settings: each function stores the value in configService first, then informs
 * what depends on it, such as the main process, the Windows startup registration or the
 * navigation.
 */
import { pageObjects } from '../../js/page-objects.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { renewWindowsStartup } from './windows-startup.ts'

/** Also tells the main process, which stops the model when the launcher closes. */
export function setStopModelOnLauncherExit(stop: boolean): void {
  configService.setStopModelOnLauncherExit(stop)
  void apiService.setStopModelOnLauncherExit(stop)
}

export async function setPlainTextureFiles(enabled: boolean): Promise<void> {
  configService.setPlainTextureFiles(enabled)
  await apiService.setPlainTextureFiles(enabled)
  // Does nothing while autostart is off, and shows its own warning on failure.
  await renewWindowsStartup()
}

export function hideGlobalShop(hide: boolean): void {
  configService.setHideGlobalShop(hide)
  pageObjects.app.renderLauncherNav()
}

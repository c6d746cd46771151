import { configService } from '../../services/config-service.ts'
import { globalModelOnboarding } from '../onboarding/global-model-onboarding.ts'
import { neighbours } from './neighbours.ts'

/** The main process acts on it when the launcher closes. */
export function setStopModelOnLauncherExit(stop: boolean): void {
  configService.setStopModelOnLauncherExit(stop)
  void launcher.setStopModelOnLauncherExit(stop)
}

export async function setPlainTextureFiles(enabled: boolean): Promise<void> {
  configService.setPlainTextureFiles(enabled)
  await launcher.setPlainTextureFiles(enabled)
  await renewWindowsStartup()
}

export function hideGlobalShop(hide: boolean): void {
  configService.setHideGlobalShop(hide)
  neighbours.app?.renderLauncherNav()
  neighbours.updateGlobalShopNavVisibility?.()
}

/** Windows starts the runtime with the settings of its last registration. False when it still has the old ones. */
export async function renewWindowsStartup(): Promise<boolean> {
  if (!configService.isRuntimeAutostartEnabled()) return true
  try {
    await globalModelOnboarding.setRuntimeAutostart(true)
    return true
  } catch (error) {
    console.warn('[Settings] Windows startup:', error)
    return false
  }
}

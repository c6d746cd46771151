import { textOf, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { DEFAULT_VIRTUAL_DRIVE, driveLetter } from '../../shared/virtual-drive.ts'
import { importEarlierStorage } from './earlier-storage.ts'
import { Registry } from './registry.ts'
import { readSettings } from './renderer-state.ts'
import { log, state } from './shared.ts'
import { changeVtsFolder } from './vts-folder.ts'

/** Applies the settings that the main process needs before the page can send them. */
export function applySavedSettings(): void {
  const settings = savedSettings()
  state.stopModelOnLauncherExit = settings.stopModelOnLauncherExit === true
  changeVtsFolder(textOf(settings.vtsPath))
  state.launcherSettings.plainTextureFiles = settings.plainTextureFiles !== false
  state.launcherSettings.virtualDrive =
    driveLetter(String(settings.virtualDrive ?? '')) ?? Registry.getVirtualDrive() ?? DEFAULT_VIRTUAL_DRIVE
  log().info('[设置]', state.stopModelOnLauncherExit, state.currentVtsRoot, state.launcherSettings)
}

/**
 * Returns no settings while another program locks the file, and tries again every 200 ms. The page waits for the file
 * too.
 */
function savedSettings(): UnknownRecord {
  try {
    importEarlierStorage()
    return readSettings()
  } catch (error) {
    log().warn('[设置] 读取共享配置失败:', errorText(error))
    setTimeout(applySavedSettings, 200).unref()
    return {}
  }
}

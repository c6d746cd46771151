import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { DEFAULT_VIRTUAL_DRIVE, driveLetter } from '../../shared/virtual-drive.ts'
import { takeOverEarlierStorage } from './earlier-storage.ts'
import { Registry } from './registry.ts'
import { readSettings } from './renderer-state.ts'
import { state } from './shared.ts'

/** Takes over what the main process needs of the user's settings before there is a page to tell it. */
export function applySavedSettings(): void {
  const settings = savedSettings()
  state.stopModelOnLauncherExit = settings.stopModelOnLauncherExit === true
  if (typeof settings.vtsPath === 'string' && settings.vtsPath) state.currentVtsRoot = settings.vtsPath
  state.launcherSettings.plainTextureFiles = settings.plainTextureFiles !== false
  state.launcherSettings.virtualDrive =
    driveLetter(String(settings.virtualDrive ?? '')) ?? Registry.getVirtualDrive() ?? DEFAULT_VIRTUAL_DRIVE
  console.log('[设置]', state.stopModelOnLauncherExit, state.currentVtsRoot, state.launcherSettings)
}

/** While another program holds the file there are none, and the page waits, too. */
function savedSettings(): UnknownRecord {
  try {
    takeOverEarlierStorage()
    return readSettings()
  } catch (error) {
    console.warn('[设置] 读取共享配置失败:', errorText(error))
    setTimeout(applySavedSettings, 200).unref()
    return {}
  }
}

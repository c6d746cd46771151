import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { storeVtsFolder } from '../settings/windows-startup.ts'

/** The VTube Studio folder as the main process, the settings and the texts know it. */
export const modelsVts = {
  modelsIsGlobalEdition: () => features.isGlobal(),
  /** The main process looks for VTube Studio and asks the user when the folder is another one. */
  modelsValidateAndMaybeFixPath: (folder: string) => apiService.validateAndFixVtsPath(folder, features.isGlobal()),
  modelsDetectVtsPath: () => apiService.detectVts(),
  modelsSelectVtsDir: () => apiService.selectVtsDir(features.isGlobal()),
  modelsSaveVtsPath: (folder: string | null) => void storeVtsFolder(folder ?? ''),
  modelsGetVtsPathLabel: () => i18n.t('models.vtsPath'),
  modelsGetVtsNotSetLabel: () => i18n.t('models.vtsNotSet'),
}

Object.assign(globalThis, { modelsVts })

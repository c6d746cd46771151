import { type Answer, errorText, type Refused, type Success } from '../../../shared/results.ts'
import type { ArgumentsFor } from '../../bridge/table.ts'
import type { VtsPathValidation } from '../../bridge/vts-folder.ts'
import { features } from '../config/features.ts'
import { showError } from '../utils/toast.ts'
import type { ApiService } from './api-service.ts'
import { i18n } from './i18n.ts'
import { inUserLanguage } from './user-language.ts'

/** Only a successful check has `vts_running`, so that a failed one can't be read as "closed". */
export type VtsCheck =
  | Refused
  | (Success & {
      readonly vts_running: boolean
      readonly vts_found: boolean
      readonly vts_disk_away?: boolean
      readonly vts_started_at?: number | undefined
    })

/** Operations for VTube Studio, and for the runtime that shows it encrypted models. */
const operations = {
  async detectVts(this: ApiService): Promise<Answer<{ readonly path: string }>> {
    const { success, vts_root: path, code, message, error } = await this._requestOrFailure('detectVts')
    if (success && path) return { success, path, code, message }
    return { success: false, error: error || '未找到 VTS', code, message }
  },

  /**
   * Returns null when the user cancelled, or after showing an error. If the user chose the models folder inside VTube
   * Studio, returns the folder of VTube Studio.
   */
  async selectVtsDir(this: ApiService, globalEdition = false): Promise<string | null> {
    try {
      const folder = (await this._request('selectVtsDir', globalEdition)) || null
      return folder?.endsWith('Live2DModels') ? folder.replace(/(?:[\\/][^\\/]+){3}$/, '') : folder
    } catch (error) {
      console.error('选择目录失败:', error)
      showError(i18n.t('models.folderChoiceFailed', { reason: inUserLanguage(errorText(error)) }))
      return null
    }
  },

  async validateAndFixVtsPath(
    this: ApiService,
    currentPath: string | null,
    globalEdition = false,
  ): Promise<VtsPathValidation> {
    try {
      return await this._request('validateAndFixVtsPath', currentPath, globalEdition)
    } catch (error) {
      console.error('验证VTS路径失败:', error)
      return { valid: false, error: errorText(error) }
    }
  },

  getCurrentModel(this: ApiService) {
    return this.cpGetCurrentModel()
  },

  /** Checks the VTube Studio in this folder, or any when none is given. A failed check doesn't say whether it runs. */
  async checkVtsRunning(this: ApiService, ...folder: ArgumentsFor<'checkVtsRunning'>): Promise<VtsCheck> {
    const answer = await this._requestOrFailure('checkVtsRunning', ...folder)
    return answer.success ? { vts_running: false, vts_found: true, ...answer } : answer
  },

  loadModelViaApi(this: ApiService, productName: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._requestOrFailure('loadModelViaApi', productName, vtsPath, editionFlag(globalEdition))
  },

  launchModel(this: ApiService, datPath: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._requestOrFailure('launchModel', datPath, vtsPath, editionFlag(globalEdition))
  },

  repairCorruptedModel(this: ApiService, datPath: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._requestOrFailure('repairCorruptedModel', datPath, vtsPath, editionFlag(globalEdition))
  },

  stopModel(this: ApiService, vtsPath: string) {
    return this._requestOrFailure('stopModel', vtsPath, features.isGlobal())
  },

  resetModel(this: ApiService, modelName: string, vtsPath: string) {
    return this._requestOrFailure('resetModel', modelName, vtsPath, features.isGlobal())
  },

  resetAll(this: ApiService, vtsPath: string, cleanVtubeHotkeys = false) {
    return this._requestOrFailure('resetAll', vtsPath, cleanVtubeHotkeys, features.isGlobal())
  },

  /** `resetBackup`: backup of a reset that must be undone, whatever was changed since; or empty. */
  restorePreviousModels(this: ApiService, vtsPath: string, resetBackup: string) {
    return this._requestOrFailure('restorePreviousModels', vtsPath, features.isGlobal(), resetBackup)
  },
}

export type ModelOperations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends ModelOperations {}
}

export function installModelsApi(service: ApiService): void {
  Object.assign(service, operations)
}

function editionFlag(given: boolean | null | undefined): boolean {
  return given == null ? features.isGlobal() : Boolean(given)
}

import { textOf } from '../../../shared/records.ts'
import {
  type Answer,
  errorText,
  failure,
  type Refused,
  type Success,
  type UnifiedResponse,
} from '../../../shared/results.ts'
import type { ModelOnStage } from '../../bridge/control-panel.ts'
import type { EncryptedRuntimeStatus, ModelCatalogEntry, StartedRuntime } from '../../bridge/models.ts'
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
    try {
      const { success, code, message, error, data } = await this._invoke('detectVts')
      const path = textOf(data?.vts_root)
      if (success && path) return { success: true, path, code, message }
      return { success: false, error: data?.error || error || '未找到 VTS', code, message }
    } catch (error) {
      console.error('检测 VTS 失败:', error)
      return failure(error)
    }
  },

  /**
   * Returns null when the user cancelled, or after showing an error. If the user chose the models folder inside VTube
   * Studio, returns the folder of VTube Studio.
   */
  async selectVtsDir(this: ApiService, globalEdition = false): Promise<string | null> {
    try {
      const { data } = await this._invoke('selectVtsDir', globalEdition)
      const folder = textOf(data)
      return (folder.endsWith('Live2DModels') ? folder.replace(/(?:[\\/][^\\/]+){3}$/, '') : folder) || null
    } catch (error) {
      console.error('选择目录失败:', error)
      showError(i18n.t('models.folderChoiceFailed', { reason: inUserLanguage(errorText(error)) }))
      return null
    }
  },

  /** Lists the user's models. Rejects when the call itself fails. */
  async scanModelCatalog(
    this: ApiService,
    vtsPath: string,
    globalEdition = false,
  ): Promise<readonly ModelCatalogEntry[]> {
    try {
      const { data } = await this._invoke('scanModelCatalog', vtsPath, globalEdition)
      return Array.isArray(data) ? data : []
    } catch (error) {
      console.error('扫描模型目录失败:', error)
      throw error
    }
  },

  async validateAndFixVtsPath(
    this: ApiService,
    currentPath: string | null,
    globalEdition = false,
  ): Promise<VtsPathValidation> {
    try {
      const { data, error } = await this._invoke('validateAndFixVtsPath', currentPath, globalEdition)
      return data || { valid: false, error: error || '验证失败' }
    } catch (error) {
      console.error('验证VTS路径失败:', error)
      return { valid: false, error: errorText(error) }
    }
  },

  /** Starts VTube Studio with all encrypted models. Rejects when the call itself fails. */
  async launchAllModels(
    this: ApiService,
    vtsPath: string,
    globalEdition = false,
    useSteam = false,
    useSlowMode = false,
    ...restartsVts: readonly [boolean?]
  ): Promise<StartedRuntime> {
    try {
      const args = [vtsPath, globalEdition, useSteam, useSlowMode, ...restartsVts] as const
      return dataOf(await this._invoke('launchAllModels', ...args), '启动失败')
    } catch (error) {
      console.error('启动所有模型失败:', error)
      throw error
    }
  },

  encryptedRuntimeStatus(this: ApiService, vtsPath: string): Promise<EncryptedRuntimeStatus> {
    return dataOrReason(this._invoke('encryptedRuntimeStatus', vtsPath), '读取加密运行时状态失败')
  },

  prepareEncryptedRuntime(
    this: ApiService,
    vtsPath: string,
    globalEdition = false,
    useSteam = false,
    useSlowMode = false,
  ): Promise<StartedRuntime> {
    const answer = this._invoke('prepareEncryptedRuntime', vtsPath, globalEdition, useSteam, useSlowMode)
    return dataOrReason(answer, '准备加密运行时失败')
  },

  /** Unlike in the other operations, `useSteam` comes before `globalEdition`. */
  ensureVtsReady(
    this: ApiService,
    vtsPath: string,
    useSteam = false,
    globalEdition = false,
    keepsOpen = false,
  ): Promise<Answer> {
    const more: readonly [keepsOpen?: boolean] = keepsOpen ? [true] : []
    const answer = this._invoke('ensureVtsReady', vtsPath, useSteam, globalEdition, ...more)
    return dataOrReason(answer, 'VTS 启动失败', '确保VTS就绪失败')
  },

  getCurrentModel(this: ApiService): Promise<Answer<ModelOnStage>> {
    return dataOrReason(this._invoke('cpGetCurrentModel'), '读取当前模型失败')
  },

  /** Checks the VTube Studio in this folder, or any when none is given. A failed check doesn't say whether it runs. */
  async checkVtsRunning(this: ApiService, ...folder: ArgumentsFor<'checkVtsRunning'>): Promise<VtsCheck> {
    try {
      const { success, code, message, error, data } = await this._invoke('checkVtsRunning', ...folder)
      if (!success) return { success, code, message, error }
      const { vts_running = false, vts_found = true, vts_disk_away, vts_started_at } = data ?? {}
      return { success, vts_running, vts_found, vts_disk_away, vts_started_at, code, message }
    } catch (error) {
      console.error('检查VTS状态失败:', error)
      return failure(error)
    }
  },

  loadModelViaApi(this: ApiService, productName: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._invokeData('loadModelViaApi', [productName, vtsPath, editionFlag(globalEdition)])
  },

  launchModel(this: ApiService, datPath: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._invokeData('launchModel', [datPath, vtsPath, editionFlag(globalEdition)])
  },

  repairCorruptedModel(this: ApiService, datPath: string, vtsPath: string, globalEdition?: boolean | null) {
    return this._invokeData('repairCorruptedModel', [datPath, vtsPath, editionFlag(globalEdition)])
  },

  stopModel(this: ApiService, vtsPath: string) {
    return this._invokeData('stopModel', [vtsPath, features.isGlobal()])
  },

  resetModel(this: ApiService, modelName: string, vtsPath: string) {
    return this._invokeData('resetModel', [modelName, vtsPath, features.isGlobal()])
  },

  resetAll(this: ApiService, vtsPath: string, cleanVtubeHotkeys = false) {
    return this._invokeData('resetAll', [vtsPath, cleanVtubeHotkeys, features.isGlobal()])
  },

  restorePreviousModels(this: ApiService, vtsPath: string) {
    return this._invokeData('restorePreviousModels', [vtsPath, features.isGlobal()])
  },

  checkSlowModeStatus(this: ApiService) {
    return this._invokeData('checkSlowModeStatus', [], { enabled: false, active_models: [] })
  },
}

export type ModelOperations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends ModelOperations {}
}

export function installModelsApi(service: ApiService): void {
  Object.assign(service, operations)
}

/** Returns the answer's `data`. Without any, returns a failure with `text` as the reason. */
async function dataOrReason<Reply>(
  answer: Promise<UnifiedResponse<Reply>>,
  text: string,
  logText = text,
): Promise<NonNullable<Reply> | Refused> {
  try {
    return dataOf(await answer, text)
  } catch (error) {
    console.error(`${logText}:`, error)
    return failure(error)
  }
}

function dataOf<Reply>({ data, error, code }: UnifiedResponse<Reply>, text: string): NonNullable<Reply> | Refused {
  return data || { success: false, error: error || text, code }
}

function editionFlag(given: boolean | null | undefined): boolean {
  return given == null ? features.isGlobal() : Boolean(given)
}

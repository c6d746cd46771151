import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import {
  errorText,
  failure,
  isUnifiedResponse,
  payloadOf,
  type Result,
  type UnifiedResponse,
} from '../../../shared/results.ts'
import type { ModelOnStage } from '../../bridge/control-panel.ts'
import type { ProgressMessage } from '../../bridge/events.ts'
import type {
  BackendResult,
  EncryptedRuntimeStatus,
  ModelCatalogEntry,
  RepairedModel,
  ResetModels,
  RestoredModels,
  RuntimeStopResult,
  SlowModeStatus,
  StartedRuntime,
} from '../../bridge/models.ts'
import type { LauncherBridge, RequestName } from '../../bridge/table.ts'
import type { VtsPathValidation } from '../../bridge/vts-folder.ts'
import { features } from '../config/features.ts'
import { showWarningOf } from './backend-warnings.ts'
import { installControlPanelApi } from './control-panel-api.ts'
import { installFilingApi } from './filing-api.ts'
import { installLettersApi } from './letters-api.ts'
import { installLivePresetsApi } from './live-presets-api.ts'
import { learnTexts } from './user-language.ts'
import { installWebServicesApi } from './web-services-api.ts'

/** An answer whose `data` members also stand at the top; they win over the envelope's. */
export interface FlatResult extends UnknownRecord {
  readonly success: boolean
  readonly code: string
  readonly message: string
  readonly error?: string
}

/** As `FlatResult`, for answers whose members are known. A failure may still bring some of them. */
export type FlatAnswer<Members extends object = object> =
  (Members & FlatSuccess) | (Partial<Omit<Members, 'success'>> & FlatFailure)

export interface FlatSuccess {
  readonly success: true
  readonly code: string
  readonly message: string
  readonly error?: undefined
  readonly cancelled?: undefined
}

export interface FlatFailure {
  readonly success: false
  readonly code: string
  readonly message: string
  /** Chinese first. Absent when the user cancelled. */
  readonly error?: string
  readonly error_en?: string
  /** `connection` for a lost connection. */
  readonly reason?: string
  readonly cancelled?: boolean
  /** What the backend said, whole. */
  readonly data?: unknown
}

/** An answer of the main process as it came. */
export type Answer = Result & UnknownRecord

type VtsDetection = Result & { readonly path?: string }
type VtsState = Result & { readonly vts_running: boolean; readonly vts_found: boolean }

/**
 * What pages call instead of the bridge: every answer has one shape, and a failed call is an ordinary answer. Most of its
 * operations stand in the modules that are installed below.
 */
export class ApiService {
  readonly launcher: LauncherBridge

  constructor(launcher: LauncherBridge = globalThis.launcher) {
    this.launcher = launcher
  }

  _toUnified(raw: unknown): UnifiedResponse {
    if (isUnifiedResponse(raw)) return raw
    if (!isRecord(raw) || !('success' in raw)) return { success: true, code: 'OK', message: 'ok', data: raw }
    const success = Boolean(raw.success)
    return {
      success,
      code: String(raw.code || (success ? 'OK' : 'ERROR')),
      message: textOf(raw.message) || textOf(raw.error) || (success ? 'ok' : 'error'),
      data: raw,
      error: raw.error as string | undefined,
    }
  }

  /** One list stands for several arguments. A failing call rejects. */
  async _invoke(method: RequestName, ...args: readonly unknown[]): Promise<UnifiedResponse> {
    const operation = this.launcher[method] as ((...args: readonly unknown[]) => unknown) | undefined
    if (typeof operation !== 'function') {
      const message = `IPC not found: ${method}`
      return { success: false, code: 'IPC_NOT_FOUND', message, data: null, error: message }
    }
    const [first] = args
    const answer = await operation(...(args.length === 1 && Array.isArray(first) ? first : args))
    learnTexts(answer)
    showWarningOf(answer)
    return this._toUnified(answer)
  }

  /** Never rejects: a failed call gives the members of `fallback` and the code `IPC_ERROR`. */
  async _invokeData(method: RequestName, args: unknown = {}, fallback: object = {}): Promise<FlatResult> {
    try {
      const answer = await this._invoke(method, args)
      return { ...answer, ...payloadOf(answer) }
    } catch (error) {
      console.warn('[ApiService]', method, 'failed:', error)
      const message = errorText(error) || String(error) || 'IPC call failed'
      return { ...fallback, success: false, code: 'IPC_ERROR', message, error: message }
    }
  }

  /** Tells the main process the edition, so that it brings the runtime's watchdog back for the right one. */
  _withRuntimeWatchdogContext(payload: unknown = {}): UnknownRecord {
    return { ...(isRecord(payload) ? payload : {}), global_edition: features.isGlobal() }
  }

  async detectVts(): Promise<VtsDetection> {
    try {
      const answer = await this._invoke('detectVts')
      const { success, code, message, error } = answer
      const found = payloadOf(answer)
      const path = textOf(found.vts_root)
      if (success && path) return { success: true, path, code, message }
      return { success: false, error: textOf(found.error) || error || '未找到 VTS', code, message }
    } catch (error) {
      console.error('检测 VTS 失败:', error)
      return failure(error)
    }
  }

  /** Null when the user cancelled. Whoever chose the models folder inside VTube Studio meant VTube Studio. */
  async selectVtsDir(globalEdition = false): Promise<string | null> {
    try {
      const { data } = await this._invoke('selectVtsDir', globalEdition)
      const folder = textOf(data)
      return (folder.endsWith('Live2DModels') ? folder.replace(/(?:[\\/][^\\/]+){3}$/, '') : folder) || null
    } catch (error) {
      console.error('选择目录失败:', error)
      return null
    }
  }

  /** Rejects when the call itself fails. */
  async scanModelCatalog(vtsPath: string, globalEdition = false): Promise<readonly ModelCatalogEntry[]> {
    try {
      const { data } = await this._invoke('scanModelCatalog', vtsPath, globalEdition)
      return Array.isArray(data) ? data : []
    } catch (error) {
      console.error('扫描模型目录失败:', error)
      throw error
    }
  }

  async validateAndFixVtsPath(currentPath: string | null, globalEdition = false): Promise<VtsPathValidation> {
    try {
      const { data, error } = await this._invoke('validateAndFixVtsPath', currentPath, globalEdition)
      return (data as VtsPathValidation | null) || { valid: false, error: error || '验证失败' }
    } catch (error) {
      console.error('验证VTS路径失败:', error)
      return { valid: false, error: errorText(error) }
    }
  }

  /** Rejects when the call itself fails. */
  async launchAllModels(
    vtsPath: string,
    globalEdition = false,
    useSteam = false,
    useSlowMode = false,
    ...restartsVts: readonly [boolean?]
  ): Promise<StartedRuntime> {
    try {
      const answer = await this._invoke(
        'launchAllModels',
        vtsPath,
        globalEdition,
        useSteam,
        useSlowMode,
        ...restartsVts,
      )
      return ownAnswer(answer, '启动失败')
    } catch (error) {
      console.error('启动所有模型失败:', error)
      throw error
    }
  }

  encryptedRuntimeStatus(vtsPath: string): Promise<EncryptedRuntimeStatus> {
    return this.#ask('encryptedRuntimeStatus', [vtsPath], '读取加密运行时状态失败')
  }

  prepareEncryptedRuntime(
    vtsPath: string,
    globalEdition = false,
    useSteam = false,
    useSlowMode = false,
  ): Promise<StartedRuntime> {
    const args = [vtsPath, globalEdition, useSteam, useSlowMode]
    return this.#ask('prepareEncryptedRuntime', args, '准备加密运行时失败')
  }

  /** Steam stands before the edition here. */
  ensureVtsReady(vtsPath: string, useSteam = false, globalEdition = false, keepsOpen = false): Promise<BackendResult> {
    const args = [vtsPath, useSteam, globalEdition, ...(keepsOpen ? [true] : [])]
    return this.#ask('ensureVtsReady', args, 'VTS 启动失败', '确保VTS就绪失败')
  }

  getCurrentModel(): Promise<Result & Partial<ModelOnStage>> {
    return this.#ask('cpGetCurrentModel', [], '读取当前模型失败')
  }

  /** Any, or the one in this folder. */
  async checkVtsRunning(...folder: readonly [vtsPath?: string]): Promise<VtsState> {
    try {
      const answer = await this._invoke('checkVtsRunning', ...folder)
      const { success, code, message, error } = answer
      const { vts_running, vts_found } = payloadOf(answer)
      return { success, vts_running: Boolean(vts_running), vts_found: vts_found !== false, code, message, error }
    } catch (error) {
      console.error('检查VTS状态失败:', error)
      return { ...failure(error), vts_running: false, vts_found: true }
    }
  }

  loadModelViaApi(productName: string, vtsPath: string, globalEdition?: boolean | null): Promise<FlatResult> {
    return this._invokeData('loadModelViaApi', [productName, vtsPath, editionFlag(globalEdition)])
  }

  launchModel(datPath: string, vtsPath: string, globalEdition?: boolean | null): Promise<FlatResult & StartedRuntime> {
    return this._invokeData('launchModel', [datPath, vtsPath, editionFlag(globalEdition)])
  }

  repairCorruptedModel(
    datPath: string,
    vtsPath: string,
    globalEdition?: boolean | null,
  ): Promise<FlatResult & RepairedModel> {
    return this._invokeData('repairCorruptedModel', [datPath, vtsPath, editionFlag(globalEdition)])
  }

  stopModel(vtsPath: string): Promise<FlatResult & RuntimeStopResult> {
    return this._invokeData('stopModel', [vtsPath, features.isGlobal()])
  }

  resetModel(modelName: string, vtsPath: string): Promise<FlatResult & ResetModels> {
    return this._invokeData('resetModel', [modelName, vtsPath, features.isGlobal()])
  }

  resetAll(vtsPath: string, cleanVtubeHotkeys = false): Promise<FlatResult & ResetModels> {
    return this._invokeData('resetAll', [vtsPath, cleanVtubeHotkeys, features.isGlobal()])
  }

  restorePreviousModels(vtsPath: string): Promise<FlatResult & RestoredModels> {
    return this._invokeData('restorePreviousModels', [vtsPath, features.isGlobal()])
  }

  checkSlowModeStatus(): Promise<FlatResult & SlowModeStatus> {
    return this._invokeData('checkSlowModeStatus', [], { enabled: false, active_models: [] })
  }

  /** The listener stays for the life of the page. */
  onProgress(listener: (progress: ProgressMessage) => void): void {
    this.launcher.onProgress(listener)
  }

  /** The main process's own answer; `text` is the reason when it gives nothing. */
  async #ask<Reply extends Result>(
    method: RequestName,
    args: readonly unknown[],
    text: string,
    logText = text,
  ): Promise<Reply> {
    try {
      return ownAnswer(await this._invoke(method, ...args), text)
    } catch (error) {
      console.error(`${logText}:`, error)
      return failure(error) as Result as Reply
    }
  }
}

function ownAnswer<Reply extends Result>(answer: UnifiedResponse, text: string): Reply {
  const failed: Result = { success: false, error: answer.error || text, code: answer.code }
  return (answer.data || failed) as Reply
}

function editionFlag(given: boolean | null | undefined): boolean {
  return given == null ? features.isGlobal() : Boolean(given)
}

installControlPanelApi(ApiService.prototype)
installLivePresetsApi(ApiService.prototype)
installWebServicesApi(ApiService.prototype)
installLettersApi(ApiService.prototype)
installFilingApi(ApiService.prototype)

export const apiService = new ApiService()

Object.assign(globalThis, { ApiService, apiService })

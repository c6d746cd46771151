import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import {
  errorText,
  failure,
  isUnifiedResponse,
  payloadOf,
  type Result,
  type UnifiedResponse,
} from '../../../shared/results.ts'
import type { ProgressMessage } from '../../bridge/events.ts'
import type { BackendResult, EncryptedRuntimeStatus, ModelCatalogEntry } from '../../bridge/models.ts'
import type { LauncherBridge, RequestName } from '../../bridge/table.ts'
import type { VtsPathValidation } from '../../bridge/vts-folder.ts'
import { features } from '../config/features.ts'

/** An answer whose `data` members also stand at the top; they win over the envelope's. */
export interface FlatResult extends UnknownRecord {
  readonly success: boolean
  readonly code: string
  readonly message: string
  readonly error?: string
}

/** An answer of the main process as it came. */
export type Answer = Result & UnknownRecord

type VtsDetection = Result & { readonly path?: string }
type VtsState = Result & { readonly vts_running: boolean }

/** What pages call instead of the bridge: every answer has one shape, and a failed call is an ordinary answer. */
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
    return this._toUnified(await operation(...(args.length === 1 && Array.isArray(first) ? first : args)))
  }

  /** Never rejects: a failed call gives the members of `fallback` and the code `IPC_ERROR`. */
  async _invokeData(method: RequestName, args: unknown = {}, fallback: UnknownRecord = {}): Promise<FlatResult> {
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
  ): Promise<BackendResult> {
    try {
      const answer = await this._invoke('launchAllModels', vtsPath, globalEdition, useSteam, useSlowMode)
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
  ): Promise<BackendResult> {
    const args = [vtsPath, globalEdition, useSteam, useSlowMode]
    return this.#ask('prepareEncryptedRuntime', args, '准备加密运行时失败')
  }

  /** Steam stands before the edition here. */
  ensureVtsReady(vtsPath: string, useSteam = false, globalEdition = false): Promise<BackendResult> {
    return this.#ask('ensureVtsReady', [vtsPath, useSteam, globalEdition], 'VTS 启动失败', '确保VTS就绪失败')
  }

  getCurrentModel(): Promise<Answer> {
    return this.#ask('cpGetCurrentModel', [], '读取当前模型失败')
  }

  async checkVtsRunning(): Promise<VtsState> {
    try {
      const answer = await this._invoke('checkVtsRunning')
      const { success, code, message, error } = answer
      return { success, vts_running: Boolean(payloadOf(answer).vts_running), code, message, error }
    } catch (error) {
      console.error('检查VTS状态失败:', error)
      return { ...failure(error), vts_running: false }
    }
  }

  loadModelViaApi(productName: string, vtsPath: string, globalEdition?: boolean | null): Promise<FlatResult> {
    return this._invokeData('loadModelViaApi', [productName, vtsPath, editionFlag(globalEdition)])
  }

  launchModel(datPath: string, vtsPath: string, globalEdition?: boolean | null): Promise<FlatResult> {
    return this._invokeData('launchModel', [datPath, vtsPath, editionFlag(globalEdition)])
  }

  repairCorruptedModel(datPath: string, vtsPath: string, globalEdition?: boolean | null): Promise<FlatResult> {
    return this._invokeData('repairCorruptedModel', [datPath, vtsPath, editionFlag(globalEdition)])
  }

  stopModel(vtsPath: string): Promise<FlatResult> {
    return this._invokeData('stopModel', [vtsPath, features.isGlobal()])
  }

  resetModel(modelName: string, vtsPath: string): Promise<FlatResult> {
    return this._invokeData('resetModel', [modelName, vtsPath, features.isGlobal()])
  }

  resetAll(vtsPath: string, cleanVtubeHotkeys = false): Promise<FlatResult> {
    return this._invokeData('resetAll', [vtsPath, cleanVtubeHotkeys, features.isGlobal()])
  }

  restorePreviousModels(vtsPath: string): Promise<FlatResult> {
    return this._invokeData('restorePreviousModels', [vtsPath, features.isGlobal()])
  }

  checkSlowModeStatus(): Promise<FlatResult> {
    return this._invokeData('checkSlowModeStatus', [], { enabled: false, active_models: [] })
  }

  /** The listener stays for the life of the page. */
  onProgress(listener: (progress: ProgressMessage) => void): void {
    this.launcher.onProgress(listener)
  }

  /** Rejects when the call itself fails. */
  async applyDouyinAuth(...application: Parameters<LauncherBridge['applyDouyinAuth']>): Promise<Answer> {
    const answer: unknown = await this.launcher.applyDouyinAuth(...application)
    return isAnswer(answer) ? answer : { success: answer === true, message: '' }
  }

  /** Rejects when the call itself fails. */
  async checkAuthDownloadStatus(orderId: string, characterName: string): Promise<Answer> {
    return this.launcher.checkAuthDownloadStatus(orderId, characterName)
  }

  /** Null when there are none. Rejects when the call itself fails. */
  async downloadAuthImages(orderId: string, characterName: string): Promise<unknown> {
    const answer: unknown = await this.launcher.downloadAuthImages(orderId, characterName)
    if (Array.isArray(answer)) return answer
    return (isRecord(answer) && answer.images) || null
  }

  /** The images with the server's own code and message. */
  async downloadAuthImagesResult(orderId: string, characterName: string): Promise<Answer> {
    try {
      const answer: unknown = await this.launcher.downloadAuthImages(orderId, characterName)
      if (Array.isArray(answer)) return { success: true, images: answer, code: 'OK', message: '' }
      if (isAnswer(answer)) return answer
      return { success: false, images: [], code: 'UNKNOWN', message: '下载失败' }
    } catch (error) {
      return { success: false, images: [], code: 'IPC_ERROR', message: errorText(error) || '下载失败' }
    }
  }

  /** A check that cannot be made never stands in the user's way. */
  async verifyDouyinStreamerId(streamerId: string, context: unknown = {}): Promise<Answer> {
    const unchecked = { success: false, valid: false, blocking: false, code: 'PROVIDER_ERROR' }
    try {
      const details = isRecord(context) ? { ...context } : {}
      const answer: unknown = await this.launcher.verifyDouyinStreamerId(streamerId, details)
      return isAnswer(answer) ? answer : { ...unchecked, message: '' }
    } catch (error) {
      return { ...unchecked, message: errorText(error) }
    }
  }

  async getAuthRecordsByOrder(orderId: string): Promise<readonly UnknownRecord[]> {
    try {
      return await this.launcher.getAuthRecordsByOrder(orderId)
    } catch {
      return []
    }
  }

  /** Rejects when the call itself fails. */
  async saveAuthImages(images: readonly UnknownRecord[], characterName: string): Promise<Answer> {
    return this.launcher.saveAuthImages(images, characterName)
  }

  /** Rejects when the call itself fails. */
  async openFolder(folderPath: string): Promise<Answer> {
    return this.launcher.openFolder(folderPath)
  }

  /** Rejects when the call itself fails. */
  async updateAuthInfo(...details: Parameters<LauncherBridge['updateAuthInfo']>): Promise<Answer> {
    return this.launcher.updateAuthInfo(...details)
  }

  async getUserInfo(vtsPath?: string): Promise<Answer> {
    try {
      return await this.launcher.getUserInfo(vtsPath)
    } catch {
      return { success: false, user_info: {}, characters: {} }
    }
  }

  douyinReportState(viewId: string): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportState(viewId))
  }

  douyinReportListImages(payload: UnknownRecord = {}): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportListImages(payload))
  }

  douyinReportPickImages(): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportPickImages())
  }

  douyinReportUploadImages(payload: UnknownRecord = {}): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportUploadImages(payload))
  }

  douyinReportCheckCommitment(viewId: string): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportCheckCommitment(viewId))
  }

  douyinReportHighlightSubmit(viewId: string): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportHighlightSubmit(viewId))
  }

  douyinReportClickSubmit(viewId: string): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportClickSubmit(viewId))
  }

  douyinReportLogout(viewId: string): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportLogout(viewId))
  }

  douyinReportRecord(payload: UnknownRecord = {}): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportRecord(payload))
  }

  douyinReportHistory(): Promise<Answer> {
    return orFailure(() => this.launcher.douyinReportHistory(), { entries: [] })
  }

  accountLogin(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountLogin', payload)
  }

  accountMe(): Promise<FlatResult> {
    return this._invokeData('accountMe', [], { status: 'signed_out' })
  }

  accountLogout(): Promise<FlatResult> {
    return this._invokeData('accountLogout', [])
  }

  accountFastLoginInit(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountFastLoginInit', payload)
  }

  accountFastLoginVerify(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountFastLoginVerify', payload)
  }

  accountEmailLoginInit(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountEmailLoginInit', payload)
  }

  accountEmailLoginVerify(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountEmailLoginVerify', payload)
  }

  accountRegisterComplete(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountRegisterComplete', payload)
  }

  accountPasswordResetInit(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountPasswordResetInit', payload)
  }

  accountPasswordResetVerify(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountPasswordResetVerify', payload)
  }

  accountPasswordResetComplete(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountPasswordResetComplete', payload)
  }

  accountWebviewTicket(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('accountWebviewTicket', payload)
  }

  cpImportAssets(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('cpImportAssets', payload)
  }

  cpInstallBundleAssets(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('cpInstallBundleAssets', this._withRuntimeWatchdogContext(payload))
  }

  officialPackageImport(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('officialPackageImport', payload)
  }

  officialPackageExport(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('officialPackageExport', payload)
  }

  officialPackageList(): Promise<FlatResult> {
    return this._invokeData('officialPackageList', [], { packages: [] })
  }

  officialPackageClear(): Promise<FlatResult> {
    return this._invokeData('officialPackageClear', [])
  }

  officialStorageInfo(): Promise<FlatResult> {
    return this._invokeData('officialStorageInfo', [])
  }

  officialStorageChoose(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('officialStorageChoose', payload)
  }

  officialRemoteCatalog(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('officialRemoteCatalog', payload, { packages: [] })
  }

  officialRemoteSync(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('officialRemoteSync', payload, { downloaded: [], skipped: [], failed: [] })
  }

  officialRemotePrune(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('officialRemotePrune', payload, { pruned: [] })
  }

  officialRemotePackageDownload(payload: UnknownRecord = {}): Promise<FlatResult> {
    return this._invokeData('officialRemotePackageDownload', payload)
  }

  officialLivePresetList(): Promise<FlatResult> {
    return this._invokeData('officialLivePresetList', [], { livePresets: [], packages: [] })
  }

  officialLivePresetDetail(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('officialLivePresetDetail', payload)
  }

  officialLivePresetWorkflow(payload: UnknownRecord): Promise<FlatResult> {
    return this._invokeData('officialLivePresetWorkflow', {
      ...payload,
      edition: payload?.edition || features.getEdition(),
    })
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

async function orFailure(call: () => Promise<Answer>, members: UnknownRecord = {}): Promise<Answer> {
  try {
    return await call()
  } catch (error) {
    return { ...failure(error), ...members }
  }
}

function isAnswer(value: unknown): value is Answer {
  return isRecord(value)
}

function editionFlag(given: boolean | null | undefined): boolean {
  return given == null ? features.isGlobal() : Boolean(given)
}

export const apiService = new ApiService()

Object.assign(globalThis, { ApiService, apiService })

import { isRecord } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import type { AnyRequest } from '../../bridge/request.ts'
import {
  type AnswerTo,
  type ArgumentsFor,
  type LauncherBridge,
  type RequestName,
  requests,
} from '../../bridge/table.ts'
import { features } from '../config/features.ts'
import { showWarningOf } from './backend-warnings.ts'
import { installControlPanelApi } from './control-panel-api.ts'
import { installLettersApi } from './letters-api.ts'
import { installLivePresetsApi } from './live-presets-api.ts'
import { installModelsApi } from './models-api.ts'
import { installTableApi } from './table-api.ts'
import { rememberTranslations } from './user-language.ts'

/**
 * The pages' only access to the main process: one method for each request and event in `app/bridge`. A failed call
 * returns an answer with `success: false`. Methods that reject instead are listed in `table-api.ts`, or say so
 * themselves. Callers from outside get the answers in another form: `published-api.ts`.
 */
export class ApiService {
  readonly launcher: LauncherBridge

  constructor(launcher: LauncherBridge = globalThis.launcher) {
    this.launcher = launcher
  }

  /** Returns the answer as the request's row in `app/bridge` describes it. Rejects when the call fails. */
  async _request<Asked extends RequestName>(name: Asked, ...args: ArgumentsFor<Asked>): Promise<AnswerTo<Asked>> {
    const operation = this.launcher[name] as (...args: ArgumentsFor<Asked>) => AnswerTo<Asked>
    const answer = await operation(...args)
    rememberTranslations(answer)
    showWarningOf(answer)
    return answer
  }

  /**
   * Like `_request`, but never rejects: a failed call returns the members of the row's `fallback` and the code
   * `IPC_ERROR`.
   */
  async _requestOrFailure<Asked extends RequestName>(
    name: Asked,
    ...args: ArgumentsFor<Asked>
  ): Promise<AnswerTo<Asked>> {
    try {
      return await this._request(name, ...args)
    } catch (error) {
      const { fallback }: AnyRequest = requests[name]
      return { ...fallback, ...failedCall(name, error) } as AnswerTo<Asked>
    }
  }

  /** Adds the edition, so that the main process restarts the runtime's watchdog for the right one. */
  _withRuntimeWatchdogContext<Payload extends object>(payload: Payload) {
    return Object.assign({}, isRecord(payload) ? payload : null, { global_edition: features.isGlobal() })
  }
}

export function failedCall(name: string, error: unknown) {
  logFailedCall(name, error)
  const message = errorText(error) || String(error) || 'IPC call failed'
  return { success: false, code: 'IPC_ERROR', message, error: message }
}

export function logFailedCall(name: string, error: unknown): void {
  if (Object.hasOwn(logTexts, name)) console.error(logTexts[name], error)
  else console.warn('[ApiService]', name, 'failed:', error)
}

/** Log messages of some failed requests. All others are logged by name. */
const logTexts: Readonly<Record<string, string>> = {
  detectVts: '检测 VTS 失败:',
  scanModelCatalog: '扫描模型目录失败:',
  launchAllModels: '启动所有模型失败:',
  encryptedRuntimeStatus: '读取加密运行时状态失败:',
  prepareEncryptedRuntime: '准备加密运行时失败:',
  ensureVtsReady: '确保VTS就绪失败:',
  cpGetCurrentModel: '读取当前模型失败:',
  checkVtsRunning: '检查VTS状态失败:',
}

installTableApi(ApiService.prototype)
installModelsApi(ApiService.prototype)
installControlPanelApi(ApiService.prototype)
installLettersApi(ApiService.prototype)
installLivePresetsApi(ApiService.prototype)

export const apiService = new ApiService()

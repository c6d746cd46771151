import { isRecord, textOf } from '../../../shared/records.ts'
import { errorText, isUnifiedResponse, payloadOf, type UnifiedResponse } from '../../../shared/results.ts'
import type { AnswerTo, ArgumentsFor, LauncherBridge, RequestName } from '../../bridge/table.ts'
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
 * themselves.
 */
export class ApiService {
  readonly launcher: LauncherBridge

  constructor(launcher: LauncherBridge = globalThis.launcher) {
    this.launcher = launcher
  }

  /** Wraps an answer in the common form with `success`, `code`, `message` and `data`. */
  _toUnified<Reply>(raw: Reply): UnifiedResponse<Reply> {
    // If an answer already has this form, its `data` is what the request's row in `app/bridge` promises
    if (isUnifiedResponse(raw)) return raw as UnifiedResponse<Reply>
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

  /** Returns the answer as the request's row in `app/bridge` describes it. Rejects when the call fails. */
  _request<Asked extends RequestName>(name: Asked, ...args: ArgumentsFor<Asked>): Promise<AnswerTo<Asked>> {
    return this.#request(name, args)
  }

  /**
   * Sends a request to the main process and rejects when it fails. Callers outside this code may pass all arguments as
   * one list.
   */
  _invoke<Asked extends RequestName>(method: Asked, ...args: ArgumentsFor<Asked>) {
    const [first] = args
    return this.#requestUnified(method, args.length === 1 && Array.isArray(first) ? first : args)
  }

  /**
   * Returns the answer with the members of `data` at the top level. Never rejects: a failed call returns the members of
   * `fallback` and the code `IPC_ERROR`. `args` is the list of arguments, or a single argument that is no list.
   */
  async _invokeData<Asked extends RequestName>(
    method: Asked,
    args?: ArgumentsFor<Asked> | ArgumentsFor<Asked>[0],
    fallback: object = {},
  ): Promise<AnswerTo<Asked>> {
    try {
      const answer = await this.#requestUnified(method, Array.isArray(args) ? args : [args === undefined ? {} : args])
      return { ...answer, ...payloadOf(answer) } as AnswerTo<Asked>
    } catch (error) {
      console.warn('[ApiService]', method, 'failed:', error)
      const message = errorText(error) || String(error) || 'IPC call failed'
      return { ...fallback, success: false, code: 'IPC_ERROR', message, error: message } as AnswerTo<Asked>
    }
  }

  /** Adds the edition, so that the main process restarts the runtime's watchdog for the right one. */
  _withRuntimeWatchdogContext<Payload extends object>(payload: Payload) {
    return Object.assign({}, isRecord(payload) ? payload : null, { global_edition: features.isGlobal() })
  }

  async #requestUnified<Asked extends RequestName>(
    name: Asked,
    args: readonly unknown[],
  ): Promise<UnifiedResponse<AnswerTo<Asked> | null>> {
    if (typeof this.launcher[name] === 'function') return this._toUnified(await this.#request(name, args))
    const message = `IPC not found: ${name}`
    return { success: false, code: 'IPC_NOT_FOUND', message, data: null, error: message }
  }

  async #request<Asked extends RequestName>(name: Asked, args: readonly unknown[]): Promise<AnswerTo<Asked>> {
    const operation = this.launcher[name] as (...args: readonly unknown[]) => AnswerTo<Asked>
    const answer = await operation(...args)
    rememberTranslations(answer)
    showWarningOf(answer)
    return answer
  }
}

installTableApi(ApiService.prototype)
installModelsApi(ApiService.prototype)
installControlPanelApi(ApiService.prototype)
installLettersApi(ApiService.prototype)
installLivePresetsApi(ApiService.prototype)

export const apiService = new ApiService()

Object.assign(globalThis, { ApiService, apiService })

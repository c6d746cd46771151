import { isRecord, textOf } from '../../../shared/records.ts'
import { isUnifiedResponse, payloadOf, type UnifiedResponse } from '../../../shared/results.ts'
import { controlPanelRequests } from '../../bridge/control-panel.ts'
import type { AnyRequest } from '../../bridge/request.ts'
import { type AnswerTo, type ArgumentsFor, type RequestName, requests } from '../../bridge/table.ts'
import { ApiService, apiService, failedCall } from './api-service.ts'

/**
 * The global `apiService`, for callers from outside this code. Its answers also have `code`, `message` and `data`, and
 * it sends any request by its name.
 */
export class PublishedApiService extends ApiService {
  /** Wraps an answer in the common form with `success`, `code`, `message` and `data`. */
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

  /** Returns the wrapped answer. Rejects when the call fails. All arguments may be given as one list. */
  async _invoke(name: string, ...args: readonly unknown[]): Promise<UnifiedResponse> {
    if (typeof this.launcher[name as RequestName] !== 'function') {
      const message = `IPC not found: ${name}`
      return { success: false, code: 'IPC_NOT_FOUND', message, data: null, error: message }
    }
    const [first] = args
    const sent = args.length === 1 && Array.isArray(first) ? first : args
    return this._toUnified(await this._request(name as RequestName, ...(sent as never)))
  }

  /**
   * Returns the wrapped answer with the members of `data` beside it. Never rejects: a failed call returns the members
   * of `fallback`. `args` is the list of arguments, or a single argument that is no list.
   */
  async _invokeData(name: string, args: unknown = {}, fallback: object = {}): Promise<UnifiedResponse> {
    try {
      const answer = await this._invoke(name, args)
      return { ...answer, ...payloadOf(answer) }
    } catch (error) {
      return { ...fallback, ...failedCall(name, error), data: undefined }
    }
  }

  _cp(name: keyof typeof controlPanelRequests, args: readonly unknown[] = []): Promise<UnifiedResponse> {
    return this._invokeData(name, args, controlPanelRequests[name].fallback)
  }

  _cpObject(name: keyof typeof controlPanelRequests, payload?: object): Promise<UnifiedResponse> {
    return this._invokeData(name, payload, controlPanelRequests[name].fallback)
  }

  override async _requestOrFailure<Asked extends RequestName>(
    name: Asked,
    ...args: ArgumentsFor<Asked>
  ): Promise<AnswerTo<Asked>> {
    const { fallback }: AnyRequest = requests[name]
    return (await this._invokeData(name, args, fallback)) as AnswerTo<Asked>
  }
}

const published = new Proxy(new PublishedApiService(), {
  /** Pages, too, call an operation that was replaced from outside. */
  set(target, name, operation) {
    return Reflect.set(target, name, operation) && Reflect.set(apiService, name, operation)
  },
})

Object.assign(globalThis, { ApiService: PublishedApiService, apiService: published })

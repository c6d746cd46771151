import { failure } from '../../../shared/results.ts'
import type { LauncherEvents } from '../../bridge/events.ts'
import type { AnyRequest } from '../../bridge/request.ts'
import { type AnswerTo, type ArgumentsFor, type RequestName, requests } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'
import type { ControlPanelOperations } from './control-panel-api.ts'
import type { LetterOperations } from './letters-api.ts'
import type { LivePresetOperations } from './live-presets-api.ts'
import type { ModelOperations } from './models-api.ts'

/** The settings file reads and writes before there is an `apiService`, while the page stands still. */
type SynchronousName = 'readSettingsSync' | 'readSharedStateSync' | 'writeSharedStateSync' | 'readVirtualDriveSync'
type ShapedName = keyof (ControlPanelOperations & LetterOperations & LivePresetOperations & ModelOperations)
type Name = Exclude<RequestName, SynchronousName | ShapedName>

type Operations = { [Asked in Name]: (...args: ArgumentsFor<Asked>) => Promise<AnswerTo<Asked>> }

/** Their answer is a bare value, which has no place for a failure. */
type BareName = { [Asked in Name]: AnswerTo<Asked> extends { readonly success: boolean } ? never : Asked }[Name]
type LetterName = 'checkAuthDownloadStatus' | 'openFolder' | 'saveAuthImages' | 'updateAuthInfo'

/** A call of these that fails rejects; all others answer it. */
const rejecting: Readonly<Record<BareName | LetterName, true>> = {
  getAppVersion: true,
  getLogPath: true,
  checkDriveExists: true,
  chosenFilePath: true,
  checkAuthDownloadStatus: true,
  openFolder: true,
  saveAuthImages: true,
  updateAuthInfo: true,
}

type Listener<Event extends keyof LauncherEvents> = (news: LauncherEvents[Event]) => void

/** Where there is a signal it ends the listening; else that lasts as long as the page. */
const events = {
  onProgress(this: ApiService, listener: Listener<'progress'>, signal?: AbortSignal): void {
    const handle = this.launcher.onProgress(listener)
    signal?.addEventListener('abort', () => this.launcher.offProgress(handle))
  },
  onV1DownloadProgress(this: ApiService, listener: Listener<'v1-download-progress'>, signal?: AbortSignal): void {
    const stop = this.launcher.onV1DownloadProgress(listener)
    signal?.addEventListener('abort', stop)
  },
  onBackendLog(this: ApiService, listener: Listener<'backend-log'>): void {
    this.launcher.onBackendLog(listener)
  },
  onUpdateProgress(this: ApiService, listener: Listener<'update-progress'>): void {
    this.launcher.onUpdateProgress(listener)
  },
  onExclusiveCommand(this: ApiService, listener: Listener<'exclusive-command'>): void {
    this.launcher.onExclusiveCommand(listener)
  },
  onWebView(this: ApiService, listener: Listener<'web-view'>): void {
    this.launcher.onWebView(listener)
  },
  onVtsChange(this: ApiService, listener: Listener<'vts-change'>): void {
    this.launcher.onVtsChange(listener)
  },
}

type Events = typeof events

declare module './api-service.ts' {
  interface ApiService extends Operations, Events {}
}

/** Makes an operation of each request. Those that send or give something else take their place afterwards. */
export function installTableApi(service: ApiService): void {
  const operations = Object.entries<AnyRequest>(requests).map(([name, row]) => [name, operationFor(name as Name, row)])
  Object.assign(service, Object.fromEntries(operations), events)
}

function operationFor(name: Name, row: AnyRequest) {
  const { fallback } = row
  // A web service may leave out what its page reads
  const members = 'command' in row ? fallback : {}
  return async function (this: ApiService, ...args: ArgumentsFor<Name>) {
    if (fallback) return Object.assign({}, members, await this._invokeData(name, args, fallback))
    const answer = this._request(name, ...args)
    return name in rejecting ? answer : answer.catch(failure)
  }
}

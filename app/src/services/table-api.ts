import { failure } from '../../../shared/results.ts'
import type { LauncherEvents } from '../../bridge/events.ts'
import type { AnyRequest } from '../../bridge/request.ts'
import { type AnswerTo, type ArgumentsFor, type RequestName, requests } from '../../bridge/table.ts'
import { type ApiService, logFailedCall } from './api-service.ts'
import type { ControlPanelOperations } from './control-panel-api.ts'
import type { LetterOperations } from './letters-api.ts'
import type { LivePresetOperations } from './live-presets-api.ts'
import type { ModelOperations } from './models-api.ts'

/** Requests that read the settings before `apiService` exists. */
type EarlyName =
  'readSettingsSync' | 'readNextPanelPortion' | 'readSharedStateSync' | 'writeSharedStateSync' | 'readVirtualDriveSync'
type ShapedName = keyof (ControlPanelOperations & LetterOperations & LivePresetOperations & ModelOperations)
type Name = Exclude<RequestName, EarlyName | ShapedName>

type Operations = { [Asked in Name]: (...args: ArgumentsFor<Asked>) => Promise<AnswerTo<Asked>> }

/** Requests whose answer is a bare value, which can't report a failure. */
type BareName = { [Asked in Name]: AnswerTo<Asked> extends { readonly success: boolean } ? never : Asked }[Name]
type OtherName = 'launchAllModels' | 'checkAuthDownloadStatus' | 'openFolder' | 'saveAuthImages' | 'updateAuthInfo'

/** Requests that reject when the call fails. All others return a failed answer. */
const rejecting: Readonly<Record<BareName | OtherName, true>> = {
  getAppVersion: true,
  getLogPath: true,
  checkDriveExists: true,
  chosenFilePath: true,
  scanModelCatalog: true,
  launchAllModels: true,
  checkAuthDownloadStatus: true,
  openFolder: true,
  saveAuthImages: true,
  updateAuthInfo: true,
}

type Listener<Event extends keyof LauncherEvents> = (news: LauncherEvents[Event]) => void

/** A listener is removed when its signal aborts. Without a signal it stays as long as the page. */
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
  onBackgroundChange(this: ApiService, listener: Listener<'background-change'>): void {
    this.launcher.onBackgroundChange(listener)
  },
  onItemsChange(this: ApiService, listener: () => void): void {
    this.launcher.onItemsChange(listener)
  },
}

type Events = typeof events

declare module './api-service.ts' {
  interface ApiService extends Operations, Events {}
}

/** Adds an operation for each request. Operations with other arguments or answers replace some of them afterwards. */
export function installTableApi(service: ApiService): void {
  const operations = Object.entries<AnyRequest>(requests).map(([name, row]) => [name, operationFor(name as Name, row)])
  Object.assign(service, Object.fromEntries(operations), events)
}

function operationFor(name: Name, row: AnyRequest) {
  const { fallback } = row
  // a web service may leave out members that the page reads
  const members = 'command' in row ? fallback : {}
  return async function (this: ApiService, ...args: ArgumentsFor<Name>) {
    if (fallback) return Object.assign({}, members, await this._requestOrFailure(name, ...args))
    return this._request(name, ...args).catch(error => {
      if (!(name in rejecting)) return failure(error)
      logFailedCall(name, error)
      throw error
    })
  }
}

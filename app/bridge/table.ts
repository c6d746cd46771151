import { accountRequests } from './account.ts'
import { controlPanelRequests } from './control-panel.ts'
import { filingRequests, letterRequests } from './douyin.ts'
import type { LauncherEvents } from './events.ts'
import { livePresetRequests } from './live-presets.ts'
import { modelRequests } from './models.ts'
import type { Operation } from './request.ts'
import { freeModelRequests, shopRequests } from './shop.ts'
import { systemRequests } from './system.ts'
import { updateRequests } from './update.ts'
import { vtsFolderRequests } from './vts-folder.ts'

/** Every request from the page to the main process. Both sides are made from this table. */
export const requests = {
  ...modelRequests,
  ...vtsFolderRequests,
  ...systemRequests,
  ...controlPanelRequests,
  ...livePresetRequests,
  ...accountRequests,
  ...shopRequests,
  ...letterRequests,
  ...filingRequests,
  ...freeModelRequests,
  ...updateRequests,
}

export type Requests = typeof requests
export type RequestName = keyof Requests

/** The global `launcher` of the page, its only way to the main process. */
export type LauncherBridge = { readonly [Name in RequestName]: Operation<Requests[Name]> } & Listeners

export interface Listeners {
  /** Gives a handle for `offProgress`. */
  onProgress(listener: (progress: LauncherEvents['progress']) => void): number
  offProgress(handle?: number): void
  onBackendLog(listener: (text: LauncherEvents['backend-log']) => void): void
  onUpdateProgress(listener: (progress: LauncherEvents['update-progress']) => void): void
  /** Gives a function that removes the listener. */
  onV1DownloadProgress(listener: (progress: LauncherEvents['v1-download-progress']) => void): () => void
}

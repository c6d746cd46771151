/*
 * Joins the request groups of the bridge into one table and derives the page's types from it. A
 * row's key becomes a method name of `LauncherBridge`, and its type gives that method's arguments
 * and answer. Names must be unique across the groups: with object spread, a later group silently
 * replaces an earlier row of the same name.
 */
import { accountRequests } from './account.ts'
import { controlPanelRequests } from './control-panel.ts'
import type { LauncherEvents } from './events.ts'
import { filingRequests } from './filing.ts'
import { freeModelRequests } from './free-models.ts'
import { letterRequests } from './letters.ts'
import { livePresetRequests } from './live-presets.ts'
import { modelRequests } from './models.ts'
import type { AnswerOf, ArgumentsOf, Operation } from './request.ts'
import { shopRequests } from './shop.ts'
import { systemRequests } from './system.ts'
import { updateRequests } from './update.ts'
import { vtsFolderRequests } from './vts-folder.ts'
import { webViewRequests } from './web-views.ts'

/** All requests from the page to the main process. `page.ts` and `host.ts` are built from this table. */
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
  ...webViewRequests,
}

/**
 * Taken from the value, not written by hand, so a row added to a group reaches the names,
 * arguments, answers and `LauncherBridge` without further edits.
 */
export type Requests = typeof requests
export type RequestName = keyof Requests
export type ArgumentsFor<Name extends RequestName> = ArgumentsOf<Requests[Name]>
export type AnswerTo<Name extends RequestName> = AnswerOf<Requests[Name]>

/** The global `launcher` of the page, its only way to the main process. */
export type LauncherBridge = { readonly [Name in RequestName]: Operation<Requests[Name]> } & Listeners

/**
 * The opposite direction: events that the main process sends to the page. These aren't rows of
 * `requests`, so a new event needs its own method here.
 */
export interface Listeners {
  /** Returns a handle for `offProgress`. */
  onProgress(listener: (progress: LauncherEvents['progress']) => void): number
  offProgress(handle?: number): void
  /**
   * Gives back neither a handle nor a function, so this interface offers no way to remove the
   * listener.
   */
  onBackendLog(listener: (text: LauncherEvents['backend-log']) => void): void
  onUpdateProgress(listener: (progress: LauncherEvents['update-progress']) => void): void
  onExclusiveCommand(listener: (command: LauncherEvents['exclusive-command']) => void): void
  onWebView(listener: (news: LauncherEvents['web-view']) => void): void
  onVtsChange(listener: (change: LauncherEvents['vts-change']) => void): void
  onBackgroundChange(listener: (name: LauncherEvents['background-change']) => void): void
  /**
   * The listener gets no details, only the news that something changed.
   */
  onItemsChange(listener: () => void): void
  /** Returns a function that removes the listener. */
  onV1DownloadProgress(listener: (progress: LauncherEvents['v1-download-progress']) => void): () => void
}

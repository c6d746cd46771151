import type { UnknownRecord } from '../../../../shared/records.ts'
import type { ReloadStatus } from '../../../bridge/control-panel.ts'

export type ApplyMode = ReloadStatus['applyMode']

/** What of the tabs' changes VTube Studio has not loaded yet, and what it takes to make it. */
export interface ModelConfigReloadStatus extends Omit<ReloadStatus, 'success' | 'modelID'> {
  /** False for what was known before a look that failed. */
  readonly success: boolean
  readonly error?: string
  readonly modelID?: string
}

export interface ModelConfigApplyOptions {
  /** Seconds that the backend gives VTube Studio for the reload. */
  readonly reloadWait?: number
  readonly rerenderShell?: boolean
  readonly rerenderActiveTab?: boolean
  readonly notifyTabs?: boolean
  readonly reason?: string
  /** A status that the caller has just read. */
  readonly statusBefore?: ModelConfigReloadStatus
  /** Laid over what the tabs have staged. */
  readonly payloadPatch?: UnknownRecord
}

export interface ModelConfigApplyResult {
  readonly success: boolean
  /** The user has ended it. */
  readonly cancelled?: boolean
  readonly message?: string
  readonly error?: string
  readonly syncResult?: UnknownRecord
  readonly statusBefore?: ModelConfigReloadStatus
  readonly statusAfter?: ModelConfigReloadStatus
  readonly reloadDone: boolean
  readonly restartDone: boolean
  readonly applyMode: ApplyMode
  /** Nothing was pending. */
  readonly skipped?: boolean
  readonly recoveredAfterBridgeError?: boolean
}

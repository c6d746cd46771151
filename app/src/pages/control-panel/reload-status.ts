import type { UnknownRecord } from '../../../../shared/records.ts'
import type { ReloadStatus } from '../../../bridge/control-panel.ts'

export type ApplyMode = ReloadStatus['applyMode']

/** Which changes of the tabs VTube Studio hasn't loaded yet, and whether they need a reload or a restart. */
export interface ModelConfigReloadStatus extends Omit<ReloadStatus, 'success' | 'modelID'> {
  /** False if the last check failed. The other members are from the check before. */
  readonly success: boolean
  readonly error?: string
  readonly modelID?: string
}

export interface ModelConfigApplyOptions {
  /** Timeout of the reload in seconds. */
  readonly reloadWait?: number
  readonly rerenderShell?: boolean
  readonly rerenderActiveTab?: boolean
  readonly notifyTabs?: boolean
  readonly reason?: string
  /** Status that the caller has just read, so that it isn't read again. */
  readonly statusBefore?: ModelConfigReloadStatus
  /** Replaces members of the tabs' pending changes. */
  readonly payloadPatch?: UnknownRecord
}

export interface ModelConfigApplyResult {
  readonly success: boolean
  /** Whether the user cancelled. */
  readonly cancelled?: boolean
  readonly message?: string
  readonly error?: string
  readonly syncResult?: UnknownRecord
  readonly statusBefore?: ModelConfigReloadStatus
  readonly statusAfter?: ModelConfigReloadStatus
  readonly reloadDone: boolean
  readonly restartDone: boolean
  readonly applyMode: ApplyMode
  /** True if there were no pending changes. */
  readonly skipped?: boolean
  readonly recoveredAfterBridgeError?: boolean
}

import type { UnknownRecord } from '../../../../shared/records.ts'

export type ApplyMode = 'none' | 'reload' | 'restart'

export interface ReloadDomain extends UnknownRecord {
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly pendingCount?: number
}

/** What of the tabs' changes VTube Studio has not loaded yet, and what it takes to make it. */
export interface ModelConfigReloadStatus extends UnknownRecord {
  readonly success: boolean
  readonly error?: string
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly applyMode: ApplyMode
  readonly modelID?: string
  readonly domains: {
    readonly expressions: ReloadDomain & { readonly missingHotkeyIDs?: readonly string[] }
    readonly backgrounds: ReloadDomain & { readonly items?: readonly UnknownRecord[] }
    readonly colorOverlay: ReloadDomain & { readonly items?: readonly UnknownRecord[] }
    readonly itemSceneRuntime?: ReloadDomain
  }
  readonly summary: {
    readonly needsReload: boolean
    readonly needsRestart: boolean
    readonly needsApply: boolean
    readonly applyMode: ApplyMode
    readonly totalPendingCount: number
  }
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

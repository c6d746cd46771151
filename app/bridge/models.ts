import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import type { Answer } from '../../shared/results.ts'
import { positional } from './request.ts'

export type { ModelCatalogEntry }

export type VtsDetection = Answer<{ readonly vts_root?: string; readonly method?: string }>

/**
 * `vts_found`: false when the given folder contains no VTube Studio. `vts_disk_away`: true while the folder's disk is
 * disconnected. `vts_started_at`: milliseconds since 1970.
 */
export type VtsRunning = Answer<{
  readonly vts_running?: boolean
  readonly vts_found?: boolean
  readonly vts_disk_away?: boolean
  readonly vts_started_at?: number
}>

export type EncryptedRuntimeStatus = Answer<{
  readonly ready?: boolean
  readonly has_encrypted_models?: boolean
  readonly has_protected_assets?: boolean
}>

/** If the drive does not work, `reason` says why, such as `dokan_not_installed`. */
export type StartedRuntime = Answer<{
  /** The models were copied instead of shown through the virtual drive. */
  readonly slow_mode?: boolean
  /** Path of the installer for the drive's software. */
  readonly dokan_setup?: string
  /** Folders of an earlier launcher. Nothing is changed until the user agrees to remove them. */
  readonly old_models?: readonly string[]
  readonly corrupted_files?: readonly string[]
}>

export type SlowModeStatus = Answer<{ readonly enabled?: boolean; readonly active_models?: readonly string[] }>

export type RuntimeStopResult = Answer<{
  readonly runtimeWasActive?: boolean
  readonly cacheCommitted?: boolean
  readonly vfsUnmounted?: boolean
}>

export type ResetModels = Answer<{
  /** Path of the backup that was made before the reset. */
  readonly recovery_backup?: string
  readonly vtube_hotkeys_cleaned?: {
    readonly removed: number
    readonly changed: number
    readonly errors: readonly unknown[]
  }
}>

export type RestoredModels = Answer<{
  readonly mode?: string
  readonly restored_count?: number
  readonly reset_count?: number
}>

export type RepairedModel = Answer<{ readonly manual_redownload?: boolean }>

export type DokanInstallation = Answer<{
  /** How the installer of the drive's software ended, or why it did not run. */
  readonly status: string
  readonly setupPath: string
  readonly exitCode: number | null
  readonly visibleOpened?: boolean
  readonly openError?: string
}>

export type V1Launcher = Answer<{ readonly exists?: boolean; readonly path?: string }>

/** Requests for models, and for the runtime that shows encrypted models to VTube Studio. */
export const modelRequests = {
  detectVts: positional<[], VtsDetection>(),
  /** Answers an empty list when the folder can't be read. */
  scanModelCatalog: positional<[vtsRoot: string, globalEdition: boolean], readonly ModelCatalogEntry[]>(),
  /** Says whether VTube Studio runs: the one in this folder, or any if no folder is given. */
  checkVtsRunning: positional<[vtsRoot?: string], VtsRunning>(),
  /** With `keepsOpen`, doesn't restart a VTube Studio whose plugin API is off, and answers the code `VTS_API_OFF`. */
  ensureVtsReady: positional<
    [vtsRoot: string, useSteam: boolean, globalEdition: boolean, keepsOpen?: boolean],
    Answer
  >(),
  encryptedRuntimeStatus: positional<[vtsRoot: string], EncryptedRuntimeStatus>(),
  prepareEncryptedRuntime: positional<
    [vtsRoot: string, globalEdition: boolean, useSteam: boolean, useSlowMode: boolean],
    StartedRuntime
  >(),
  loadModelViaApi: positional<[productName: string, vtsRoot: string, globalEdition: boolean], Answer>(),
  launchModel: positional<[datPath: string, vtsRoot: string, globalEdition: boolean], StartedRuntime>(),
  repairCorruptedModel: positional<[datPath: string, vtsRoot: string, globalEdition: boolean], RepairedModel>(),
  launchAllModels: positional<
    [vtsRoot: string, globalEdition: boolean, useSteam: boolean, useSlowMode: boolean, restartsVts?: boolean],
    StartedRuntime
  >(),
  checkSlowModeStatus: { ...positional<[], SlowModeStatus>(), fallback: { enabled: false, active_models: [] } },
  stopModel: positional<[vtsRoot: string, globalEdition: boolean], RuntimeStopResult>(),
  resetAll: positional<[vtsRoot: string, cleanVtubeHotkeys: boolean, globalEdition: boolean], ResetModels>(),
  restorePreviousModels: positional<[vtsRoot: string, globalEdition: boolean, resetBackup?: string], RestoredModels>(),
  resetModel: positional<[modelName: string, vtsRoot: string, globalEdition: boolean], ResetModels>(),
  checkV1LauncherExists: positional<[vtsRoot: string], V1Launcher>(),
  repairMissingDokan: positional<[], DokanInstallation>(),
  openDokanAppsSettings: positional<[], Answer>(),
}

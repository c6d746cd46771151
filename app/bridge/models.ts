import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import type { Answer } from '../../shared/results.ts'
import { positional } from './request.ts'

export type { ModelCatalogEntry }

export type VtsDetection = Answer<{ readonly vts_root?: string; readonly method?: string }>

/** `vts_found`: false when the folder that was asked about holds no VTube Studio. `vts_started_at`: in milliseconds since 1970. */
export type VtsRunning = Answer<{
  readonly vts_running?: boolean
  readonly vts_found?: boolean
  readonly vts_started_at?: number
}>

export type EncryptedRuntimeStatus = Answer<{
  readonly ready?: boolean
  readonly has_encrypted_models?: boolean
  readonly has_protected_assets?: boolean
}>

/** When the drive does not work, the `reason` says why, such as `dokan_not_installed`. */
export type StartedRuntime = Answer<{
  /** The models were copied instead of shown through the virtual drive. */
  readonly slow_mode?: boolean
  /** The installer of the drive's software. */
  readonly dokan_setup?: string
  /** Folders of an earlier launcher; nothing is changed before the user agrees to remove them. */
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
  /** Where the state before is kept. */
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
  /** How the installer of the drive's software has ended, or why it did not run. */
  readonly status: string
  readonly setupPath: string
  readonly exitCode: number | null
  readonly visibleOpened?: boolean
  readonly openError?: string
}>

export type V1Launcher = Answer<{ readonly exists?: boolean; readonly path?: string }>

/** Models and the runtime that shows encrypted ones to VTube Studio. */
export const modelRequests = {
  detectVts: positional<[], VtsDetection>(),
  /** An empty list when the folder cannot be read. */
  scanModelCatalog: positional<[vtsRoot: string, globalEdition: boolean], readonly ModelCatalogEntry[]>(),
  /** Any, or the one in this folder. */
  checkVtsRunning: positional<[vtsRoot?: string], VtsRunning>(),
  /** With `keepsOpen` a running VTube Studio that lets no plugins in gives the code `VTS_API_OFF` and is not restarted. */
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
  checkSlowModeStatus: positional<[], SlowModeStatus>(),
  stopModel: positional<[vtsRoot: string, globalEdition: boolean], RuntimeStopResult>(),
  resetAll: positional<[vtsRoot: string, cleanVtubeHotkeys: boolean, globalEdition: boolean], ResetModels>(),
  restorePreviousModels: positional<[vtsRoot: string, globalEdition: boolean], RestoredModels>(),
  resetModel: positional<[modelName: string, vtsRoot: string, globalEdition: boolean], ResetModels>(),
  checkV1LauncherExists: positional<[vtsRoot: string], V1Launcher>(),
  repairMissingDokan: positional<[], DokanInstallation>(),
  openDokanAppsSettings: positional<[], Answer>(),
}

import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { positional } from './request.ts'

export type { ModelCatalogEntry }

export interface EncryptedRuntimeStatus extends Result {
  readonly ready?: boolean
  readonly has_encrypted_models?: boolean
  readonly has_protected_assets?: boolean
}

export type BackendResult = Result & UnknownRecord

/** Models and the runtime that shows encrypted ones to VTube Studio. */
export const modelRequests = {
  detectVts: positional<[], BackendResult>(),
  /** An empty list when the folder cannot be read. */
  scanModelCatalog: positional<[vtsRoot: string, globalEdition: boolean], readonly ModelCatalogEntry[]>(),
  checkVtsRunning: positional<[], BackendResult>(),
  ensureVtsReady: positional<[vtsRoot: string, useSteam: boolean, globalEdition: boolean], BackendResult>(),
  encryptedRuntimeStatus: positional<[vtsRoot: string], EncryptedRuntimeStatus>(),
  prepareEncryptedRuntime: positional<
    [vtsRoot: string, globalEdition: boolean, useSteam: boolean, useSlowMode: boolean],
    BackendResult
  >(),
  loadModelViaApi: positional<[productName: string, vtsRoot: string, globalEdition: boolean], BackendResult>(),
  launchModel: positional<[datPath: string, vtsRoot: string, globalEdition: boolean], BackendResult>(),
  repairCorruptedModel: positional<[datPath: string, vtsRoot: string, globalEdition: boolean], BackendResult>(),
  launchAllModels: positional<
    [vtsRoot: string, globalEdition: boolean, useSteam: boolean, useSlowMode: boolean],
    BackendResult
  >(),
  checkSlowModeStatus: positional<[], BackendResult>(),
  stopModel: positional<[vtsRoot: string, globalEdition: boolean], BackendResult>(),
  resetAll: positional<[vtsRoot: string, cleanVtubeHotkeys: boolean, globalEdition: boolean], BackendResult>(),
  restorePreviousModels: positional<[vtsRoot: string, globalEdition: boolean], BackendResult>(),
  resetModel: positional<[modelName: string, vtsRoot: string, globalEdition: boolean], BackendResult>(),
  checkV1LauncherExists: positional<[vtsRoot: string], BackendResult>(),
  repairMissingDokan: positional<[], BackendResult>(),
  openDokanAppsSettings: positional<[], BackendResult>(),
}

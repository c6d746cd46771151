import type { UnknownRecord } from '../shared/records.ts'
import type { Result } from '../shared/results.ts'
import { positional } from './request.ts'

/** One model found in the VTube Studio folder. */
export interface ModelCatalogEntry {
  /** Where the model lies; identifies the entry. */
  readonly path: string
  readonly id: string
  readonly name: string
  readonly product_name: string
  readonly model_name: string
  readonly author: string
  readonly size: number
  readonly source_type: 'encrypted' | 'plain'
  readonly corrupted?: boolean
  readonly corrupt_error?: string
  readonly corrupt_error_en?: string
  readonly is_free?: boolean
  readonly metadata?: UnknownRecord
  /** Names and metadata are still to be read. */
  readonly metadata_pending?: boolean
  /** Usable as an image source; absent when the model has no icon. */
  readonly iconBase64?: string
}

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

import { textOf } from '../../../../shared/records.ts'
import type { Answer, AnyAnswer, Result } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { LaunchPage } from './launch-page.ts'

type Entries = readonly ModelCatalogEntry[]
type WithModels = Pick<LaunchPage, 'models'>

export type SourceType = ModelCatalogEntry['source_type']

/** The model to load in VTube Studio. */
export interface LaunchTarget {
  readonly productName: string
  readonly modelName: string
  readonly sourceType: SourceType
}

export function modelsNameMatches(entry: ModelCatalogEntry, name: string): boolean {
  const wanted = name.trim()
  return wanted !== '' && [entry.product_name, entry.model_name, entry.name].some(known => known?.trim() === wanted)
}

export function pageHasEncryptedModels({ models }: WithModels): boolean {
  return models.some(entry => entry.source_type === 'encrypted')
}

/** Returns the names to load the model by. Each is tried for its own time, even when both are the same. */
export function namesToTry({ productName, modelName }: LaunchTarget): string[] {
  return [productName, modelName].filter(name => name !== '')
}

/** Returns the name that VTube Studio has for an encrypted model. Its buyer knows it by the product name. */
export function modelNameOfProduct(models: Entries, productName: string): string {
  const entry = encryptedModel(models, productName)
  return entry?.model_name || entry?.name || productName
}

function encryptedModel(models: Entries, productName: string): ModelCatalogEntry | undefined {
  return models.find(model => model.source_type === 'encrypted' && productNameOf(model) === productName)
}

export function productNameOf(entry: ModelCatalogEntry): string {
  return entry.product_name || entry.name
}

/** Returns the model's name for messages. The global edition shows model names, the Chinese edition product names. */
export function modelsLaunchDisplayName(
  { models }: WithModels,
  productName: string,
  modelName: string,
  isGlobal: boolean,
): string {
  const entry = models.find(model => modelsNameMatches(model, productName) || modelsNameMatches(model, modelName))
  const names = isGlobal
    ? [modelName, entry?.model_name, entry?.name, productName]
    : [productName, modelName, entry?.product_name, entry?.model_name, entry?.name]
  return names.find(Boolean) ?? ''
}

/**
 * Finds a model again after a scan, by its path or else by its name: repairing the folder may have changed the path.
 */
export function findModelAgain(
  models: Entries,
  path: string,
  clicked?: ModelCatalogEntry,
): ModelCatalogEntry | undefined {
  const moved = (entry: ModelCatalogEntry) => entry.source_type === clicked?.source_type && entry.name === clicked.name
  return models.find(entry => entry.path === path) ?? models.find(moved)
}

/** Returns the name to reset a model by: its file name if other encrypted models have the same name in VTube Studio. */
export function nameToReset(models: Entries, path: string, modelName: string): string {
  const hasSameName = (entry: ModelCatalogEntry) =>
    entry.source_type === 'encrypted' && entry.path !== path && modelsNameMatches(entry, modelName)
  const own = models.find(entry => entry.path === path)?.name
  return own && models.some(hasSameName) ? own : modelName
}

const finalCodes = ['MODEL_NOT_AVAILABLE_IN_VTS', 'MODEL_LOAD_REJECTED_BY_VTS', 'ENCRYPTED_RUNTIME_NOT_READY']

/** True when a retry can't change the answer, or when the user has cancelled. */
export function isFinalAnswer(result: Answer): boolean {
  return result.cancelled === true || finalCodes.includes(result.code ?? '') || isNotShown(result)
}

/** True when VTube Studio has accepted the model, but not shown it in time. It may still be loading the model. */
function isNotShown({ code }: Answer): boolean {
  return code === 'MODEL_NOT_SHOWN'
}

/**
 * True when the model's other name need not be tried: VTube Studio has accepted the model, the user has cancelled, or no
 * encrypted model is available.
 */
export function isOtherNameUseless(result: Answer): boolean {
  const { success, code, cancelled } = result
  return success || cancelled === true || code === 'ENCRYPTED_RUNTIME_NOT_READY' || isNotShown(result)
}

/** True when loading failed because encrypted models are not prepared. */
export function shouldPrepareEncryptedRuntime(result: Answer | undefined): boolean {
  if (!result || result.success || result.cancelled === true || isNotShown(result)) return false
  if (isFinalAnswer(result) || result.code === 'VTS_API_NOT_READY') return true
  return /未找到模型|not found|no available model|runtime|运行时|VFS|符号链接|API.*(?:未就绪|not ready)/is.test(
    result.error || result.message || '',
  )
}

/** State of a launch after the first attempt to load the model. */
export interface DirectSwitch {
  readonly switched: Result
  readonly sourceType: SourceType
  readonly hasEncryptedModels: boolean
  /** True when this launch has already prepared the encrypted models. */
  readonly isPrepared: boolean
}

export type NextStep = 'finish' | 'prepare the others' | 'prepare the model' | 'give up'

/**
 * Chooses the next step after the first attempt to load the model. A plain model can be shown before the encrypted ones
 * are prepared; an encrypted one can't.
 */
export function afterDirectSwitch({ switched, sourceType, hasEncryptedModels, isPrepared }: DirectSwitch): NextStep {
  if (switched.success) return sourceType === 'plain' && !isPrepared ? 'prepare the others' : 'finish'
  return hasEncryptedModels && shouldPrepareEncryptedRuntime(switched) ? 'prepare the model' : 'give up'
}

/** True when VTube Studio doesn't know the model yet: it looks for new models only when it starts. */
export function isNewToVts({ code }: Result): boolean {
  return code === 'MODEL_NOT_AVAILABLE_IN_VTS'
}

/** True when VTube Studio has started without the encrypted models. A restart may help. */
export function isWorthAnotherStart({ success, code }: Result): boolean {
  return !success && (code === 'MODEL_NOT_AVAILABLE_IN_VTS' || code === 'ENCRYPTED_RUNTIME_NOT_READY')
}

/** True when this model was skipped because its file is damaged. Another start would not fix the file. */
export function wasSkipped({ corrupted_files: damaged }: AnyAnswer, models: Entries, productName: string): boolean {
  const file = encryptedModel(models, productName)?.path
  return file !== undefined && Array.isArray(damaged) && damaged.includes(file)
}

/**
 * True when the launch must stop because preparing the encrypted models has failed. If the user has declined, all
 * encrypted files are damaged, or another VTube Studio uses the drive, this model may still load.
 */
export function stopsLaunch({ success, cancelled, code, reason }: AnyAnswer): boolean {
  return !success && !cancelled && code !== 'ALL_DAT_CORRUPTED' && reason !== 'used_by_other_vts'
}

/** Why preparing the encrypted models has failed. `user`: the user has cancelled. */
export type Cause = 'user' | 'damaged files' | 'locked file' | 'drive' | 'unknown'

export function causeOf({ cancelled, code, reason }: AnyAnswer): Cause {
  if (cancelled) return 'user'
  if (isDamageCode(code)) return 'damaged files'
  if (code === 'PROJECTION_FILE_IN_USE') return 'locked file'
  return isDriveCode(code) || isDriverReason(reason) ? 'drive' : 'unknown'
}

export function isDamageCode(code: unknown): boolean {
  return code === 'DECRYPT_FAILED' || code === 'DAT_CORRUPTED' || code === 'ALL_DAT_CORRUPTED'
}

function isDriveCode(code: unknown): boolean {
  return code === 'VFS_START_FAILED' || code === 'DOKAN_RUNTIME_NOT_READY'
}

/**
 * True when the drive's driver is missing, outdated or waits for a restart of Windows. Retrying doesn't help before the
 * user has fixed that.
 */
export function isDriverReason(reason: unknown): boolean {
  return driverReasons.includes(textOf(reason))
}

const driverReasons = [
  'dokan_not_installed',
  'dokan_incompatible',
  'dokan_version_incompatible',
  'dokan_reboot_required',
]

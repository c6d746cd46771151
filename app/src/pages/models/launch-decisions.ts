import { textOf } from '../../../../shared/records.ts'
import type { Answer, AnyAnswer, Result } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { LaunchPage } from './launch-page.ts'

type Entries = readonly ModelCatalogEntry[]
type WithModels = Pick<LaunchPage, 'models'>

export type SourceType = ModelCatalogEntry['source_type']

/** What to ask VTube Studio for. */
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

/** Both names are tried in turn, each with its own time, even when they are the same. */
export function namesToTry({ productName, modelName }: LaunchTarget): string[] {
  return [productName, modelName].filter(name => name !== '')
}

/** An encrypted model is known to its buyer by its product name, and to VTube Studio by its model name. */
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

/** The name for messages: the global edition shows model names, the Chinese edition product names. */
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

/** The launched card after the folder was mended: the same file, or else the model of that name at its new place. */
export function findAgain(models: Entries, path: string, clicked?: ModelCatalogEntry): ModelCatalogEntry | undefined {
  const moved = (entry: ModelCatalogEntry) => entry.source_type === clicked?.source_type && entry.name === clicked.name
  return models.find(entry => entry.path === path) ?? models.find(moved)
}

/** Several models may have one name in VTube Studio. Where it would mean others too, the file's own name is told. */
export function nameToReset(models: Entries, path: string, modelName: string): string {
  const isMeantToo = (entry: ModelCatalogEntry) =>
    entry.source_type === 'encrypted' && entry.path !== path && modelsNameMatches(entry, modelName)
  const own = models.find(entry => entry.path === path)?.name
  return own && models.some(isMeantToo) ? own : modelName
}

const answersThatWaitingWillNotChange = [
  'MODEL_NOT_AVAILABLE_IN_VTS',
  'MODEL_LOAD_REJECTED_BY_VTS',
  'ENCRYPTED_RUNTIME_NOT_READY',
]

/** Also when the user has ended it, who wants no other try. */
export function isFinalAnswer({ code, cancelled }: Answer): boolean {
  return cancelled === true || answersThatWaitingWillNotChange.includes(code ?? '')
}

/** Another name of the model is not worth the time while the encrypted models are not there at all. */
export function needsNoOtherName({ success, code, cancelled }: Answer): boolean {
  return success || cancelled === true || code === 'ENCRYPTED_RUNTIME_NOT_READY'
}

/** Whether the model could not be shown because the runtime of the encrypted models is not up. */
export function shouldPrepareEncryptedRuntime(result: Answer | undefined): boolean {
  if (!result || result.success || result.cancelled === true) return false
  if (isFinalAnswer(result) || result.code === 'VTS_API_NOT_READY') return true
  return /未找到模型|not found|no available model|runtime|运行时|VFS|符号链接|API.*(?:未就绪|not ready)/is.test(
    result.error || result.message || '',
  )
}

/** What is known when VTube Studio has answered the first request for the model. */
export interface DirectSwitch {
  readonly switched: Result
  readonly sourceType: SourceType
  readonly hasEncryptedModels: boolean
  /** The encrypted models have been brought up during this launch. */
  readonly isPrepared: boolean
}

export type NextStep = 'finish' | 'prepare the others' | 'prepare the model' | 'give up'

/** A plain model may be on stage before the encrypted ones can be chosen there; an encrypted one needs them first. */
export function afterDirectSwitch({ switched, sourceType, hasEncryptedModels, isPrepared }: DirectSwitch): NextStep {
  if (switched.success) return sourceType === 'plain' && !isPrepared ? 'prepare the others' : 'finish'
  return hasEncryptedModels && shouldPrepareEncryptedRuntime(switched) ? 'prepare the model' : 'give up'
}

/** The model is there, but VTube Studio looks for models only when it starts. */
export function isNewToVts({ code }: Result): boolean {
  return code === 'MODEL_NOT_AVAILABLE_IN_VTS'
}

/** Starting everything again helps when VTube Studio has not taken up the encrypted models. */
export function isWorthAnotherStart({ success, code }: Result): boolean {
  return !success && (code === 'MODEL_NOT_AVAILABLE_IN_VTS' || code === 'ENCRYPTED_RUNTIME_NOT_READY')
}

/** The other models are up; starting them again would not mend the file of this one. */
export function isLeftOut({ corrupted_files: damaged }: AnyAnswer, models: Entries, productName: string): boolean {
  const file = encryptedModel(models, productName)?.path
  return file !== undefined && Array.isArray(damaged) && damaged.includes(file)
}

/** The runtime is prepared for the other models too. A refusal or damaged files need not stop this one. */
export function stopsLaunch(preparation: AnyAnswer): boolean {
  return !preparation.success && !preparation.cancelled && preparation.code !== 'ALL_DAT_CORRUPTED'
}

/** Why the encrypted models did not come up, as far as there is help for it. `user`: the user's own No. */
export type Cause = 'user' | 'damaged files' | 'held file' | 'drive' | 'unknown'

export function causeOf({ cancelled, code, reason }: AnyAnswer): Cause {
  if (cancelled) return 'user'
  if (isDamage(code)) return 'damaged files'
  if (code === 'PROJECTION_FILE_IN_USE') return 'held file'
  return isDriveCode(code) || isDriverReason(reason) ? 'drive' : 'unknown'
}

export function isDamage(code: unknown): boolean {
  return code === 'DECRYPT_FAILED' || code === 'DAT_CORRUPTED' || code === 'ALL_DAT_CORRUPTED'
}

function isDriveCode(code: unknown): boolean {
  return code === 'VFS_START_FAILED' || code === 'DOKAN_RUNTIME_NOT_READY'
}

/** Until the user has brought the drive's software in order, no further attempt helps. */
export function isDriverReason(reason: unknown): boolean {
  return driverReasons.includes(textOf(reason))
}

const driverReasons = [
  'dokan_not_installed',
  'dokan_incompatible',
  'dokan_version_incompatible',
  'dokan_reboot_required',
]

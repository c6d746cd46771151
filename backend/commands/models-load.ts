import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { scanCatalogue } from '../models/catalogue.ts'
import { fileStamp } from '../models/encrypted-models.ts'
import { isDriveUp } from '../runtime/drive.ts'
import { modelIDOf } from '../runtime/projection.ts'
import { findRuntime, projectedFolders } from '../runtime/record.ts'
import { rememberWanted, takeWanted } from '../runtime/wanted-model.ts'
import { failed, failureOf, refusalText, VtsRefusal } from '../vts/errors.ts'
import { installationAt } from '../vts/installation.ts'
import { loadModel as loadInVts } from '../vts/model-file-reload.ts'
import { type Session, withOneShotSession } from '../vts/session.ts'

/** Puts a model on stage by any of its names. */
export const loadModel: Command = async ({ args, progress, log }) => {
  const { vtsFolder, driveLetter } = args
  const name = args.text('product').trim()
  const entry = findByName(scanCatalogue(vtsFolder, await projectedFolders(vtsFolder)), name)
  const isEncrypted = entry?.source_type === 'encrypted'
  const modelID = isEncrypted ? await idInRuntime(entry, driveLetter, vtsFolder) : entry?.id
  if (modelID === null) {
    await rememberWanted(vtsFolder, entry?.name ?? '')
    return notPrepared
  }
  progress({ message: '启动模型...', scope: 'model' })
  const result = await withOneShotSession(installationAt(vtsFolder), log, session =>
    loadListed(session, modelID, isEncrypted ? undefined : (entry?.model_name ?? name)),
  ).catch(describeFailure)
  if (isEncrypted && result === notListed) await rememberWanted(vtsFolder, entry.name)
  // Whoever has a model on stage waits for no other
  if (result.success) await takeWanted(vtsFolder)
  return result
}

/** Only product names belong to one model each; the other names are for callers that know no better. */
function findByName(models: readonly ModelCatalogEntry[], wanted: string): ModelCatalogEntry | undefined {
  const isWanted = (name: string) => name.trim() === wanted
  return (
    models.find(model => isWanted(model.product_name)) ??
    models.find(model => isWanted(model.model_name) || isWanted(model.name))
  )
}

/** Null while the runtime is not up or has not seen the file as it is now; an empty text for a damaged one. */
async function idInRuntime(entry: ModelCatalogEntry, letter: string, vtsFolder: string): Promise<string | null> {
  const runtime = await findRuntime(letter, vtsFolder)
  if (!runtime || (runtime.mode === 'drive' && !(await isDriveUp(runtime)))) return null
  const model = runtime.models.find(({ name }) => name === entry.name)
  if (model) return modelIDOf(runtime, model)
  return runtime.damaged[entry.name] === (await fileStamp(entry.path)) ? '' : null
}

/** Looks for the name only when VTube Studio does not know the id. */
async function loadListed(session: Session, id: string | undefined, name: string | undefined): Promise<AnyAnswer> {
  if (!(await session.connected(3000))) return notConnected
  const { availableModels } = await session.request('AvailableModelsRequest')
  const model =
    availableModels.find(({ modelID }) => modelID === id) ?? availableModels.find(({ modelName }) => modelName === name)
  if (!model) return notListed
  if (model.modelLoaded) return { success: true, modelID: model.modelID }
  const outcome = await loadInVts(session, model.modelID, Date.now() + 60_000)
  if (outcome === 'gone') return notConnected
  // a big model may still be on its way, but VTube Studio has accepted it
  return outcome === 'loaded' || outcome === 'loading' ? { success: true, modelID: model.modelID } : rejected
}

const notPrepared = failed(
  {
    zh: '加密模型运行时未就绪',
    en: 'The encrypted models are not prepared yet',
    ja: '暗号化モデルの準備がまだできていません',
  },
  { code: 'ENCRYPTED_RUNTIME_NOT_READY' },
)
const notConnected = failed(
  { zh: 'VTS API 暂未就绪', en: 'VTube Studio does not answer yet', ja: 'VTube Studio がまだ応答しません' },
  { code: 'VTS_API_NOT_READY' },
)
const notListed = failed(refusalText(152), { code: 'MODEL_NOT_AVAILABLE_IN_VTS' })
const rejected = failed(refusalText(154), { code: 'MODEL_LOAD_REJECTED_BY_VTS' })

/** Only an answer from VTube Studio ends the caller's patience. */
function describeFailure(error: unknown): AnyAnswer {
  const failure = failureOf(error)
  if (!failure) throw error
  return { ...failure, code: error instanceof VtsRefusal ? 'MODEL_LOAD_REJECTED_BY_VTS' : 'VTS_API_NOT_READY' }
}

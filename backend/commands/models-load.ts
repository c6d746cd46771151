import { statIfThere } from '../../platform/file-lookup.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { ActionFailure, failed, type Text } from '../failures.ts'
import { stampOf } from '../models/encrypted-models.ts'
import { scanModels } from '../models/scan-models.ts'
import { warnUser } from '../notices.ts'
import { isDriveUp } from '../runtime/drive.ts'
import { resultOf } from '../runtime/failures.ts'
import { modelIDOf } from '../runtime/projection.ts'
import { findRuntime, projectedFolders } from '../runtime/record.ts'
import { consumeWantedModel, storeWantedModel } from '../runtime/wanted-model.ts'
import { refusalText, VtsRefusal } from '../vts/errors.ts'
import { type Installation, installationAt, runningProgram } from '../vts/installation.ts'
import { loadModel as loadInVts } from '../vts/model-file-reload.ts'
import { type Session, withOneShotSession } from '../vts/session.ts'

/** Loads a model in VTube Studio by its product name, model name or file name. */
export const loadModel: Command = context => resultOf(() => load(context))

async function load({ args, progress, log }: CommandContext): Promise<AnyAnswer> {
  const { vtsFolder, driveLetter } = args
  const name = args.text('product').trim()
  const entry = findByName(scanModels(vtsFolder, await projectedFolders(vtsFolder)), name)
  const isEncrypted = entry?.source_type === 'encrypted'
  const unpacked = isEncrypted ? await findInRuntime(entry, driveLetter, vtsFolder) : { modelID: entry?.id }
  if (unpacked === null) {
    await storeWantedModel(vtsFolder, entry?.name ?? '')
    return notPrepared
  }
  const installation = installationAt(vtsFolder)
  if (entry && (await wasMovedSinceStart(entry, installation))) return notListed
  progress({ key: 'progress.loadingModel', message: '启动模型...', scope: 'model' })
  const result = await withOneShotSession(installation, log, session =>
    loadListed(session, unpacked, isEncrypted ? undefined : (entry?.model_name ?? name)),
  ).catch(describeFailure)
  if (result.success && unpacked.hasNewVersion) warnUser(newVersionWaits(entry?.name ?? name))
  if (isEncrypted && result === notListed) await storeWantedModel(vtsFolder, entry.name)
  // The user has a model on stage now, so the next preparation needn't look out for the wanted one
  if (result.success) await consumeWantedModel(vtsFolder)
  return result
}

/** Product names are unique. Model and file names are only tried when no product name matches. */
function findByName(models: readonly ModelCatalogEntry[], wanted: string): ModelCatalogEntry | undefined {
  const isWanted = (name: string) => name.trim() === wanted
  return (
    models.find(model => isWanted(model.product_name)) ??
    models.find(model => isWanted(model.model_name) || isWanted(model.name))
  )
}

/**
 * True when the model was moved or renamed while VTube Studio runs. VTube Studio still looks for it at the old place, and
 * would leave the stage empty.
 */
async function wasMovedSinceStart({ places, path }: ModelCatalogEntry, installation: Installation): Promise<boolean> {
  const vts = places ? await runningProgram(installation) : null
  if (!vts) return false
  const listedAt = vts.startedAt + listingMs
  return places?.findLast(({ since }) => since <= listedAt)?.path !== path
}
/** VTube Studio lists its models no earlier than this after its start. */
const listingMs = 1000

interface WantedModel {
  /** The id under which VTube Studio knows the model. Empty when the model file is damaged. */
  readonly modelID: string | undefined
  /** True when the next preparation can unpack a new version, unless the model is on stage. */
  readonly hasNewVersion?: boolean
}

/** Finds an encrypted model among the unpacked ones. Null when the runtime isn't up or has not unpacked the model. */
async function findInRuntime(entry: ModelCatalogEntry, letter: string, vtsFolder: string): Promise<WantedModel | null> {
  const runtime = await findRuntime(letter, vtsFolder)
  if (!runtime || (runtime.mode === 'drive' && !(await isDriveUp(runtime)))) return null
  const model = runtime.models.find(({ name }) => name === entry.name)
  const file = await statIfThere(entry.path)
  const stamp = file ? stampOf(file) : ''
  if (!model) return runtime.damaged[entry.name] === stamp ? { modelID: '' } : null
  const isNew = file !== null && (file.mtimeMs > runtime.preparedAt || runtime.waiting?.includes(entry.name) === true)
  return { modelID: await modelIDOf(runtime, model), hasNewVersion: isNew && model.stamp !== stamp }
}

/** Loads the wanted model, or if VTube Studio doesn't know its id, the one with this name. */
async function loadListed(session: Session, wanted: WantedModel, name: string | undefined): Promise<AnyAnswer> {
  if (!(await session.connected(3000))) return notConnected
  const { availableModels } = await session.request('AvailableModelsRequest')
  const model =
    availableModels.find(({ modelID }) => modelID === wanted.modelID) ??
    availableModels.find(({ modelName }) => modelName === name)
  if (!model) return notListed
  if (model.modelLoaded) return { success: true, modelID: model.modelID }
  if (wanted.hasNewVersion) return notPrepared
  const outcome = await loadInVts(session, model.modelID, Date.now() + 60_000)
  if (outcome === 'gone') return notConnected
  if (outcome === 'loading') return notShown
  return outcome === 'loaded' ? { success: true, modelID: model.modelID } : rejected
}

function newVersionWaits(model: string): Text {
  return {
    zh: `${model} 有新版本。请先切换到其他模型，再重新启动 ${model}`,
    en: `There is a new version of ${model}. To get it, switch to another model, then to ${model} again`,
    ja: `${model} の新しいバージョンがあります。別のモデルに切り替えてから、${model} をもう一度起動してください`,
  }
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
const notShown = failed(
  {
    zh: 'VTube Studio 一分钟后仍未显示该模型。如果稍后仍未出现，请重启 VTube Studio',
    en: 'VTube Studio has not shown the model after a minute. If it does not appear soon, restart VTube Studio',
    ja: '1 分待ってもモデルが表示されませんでした。しばらくしても表示されない場合は、VTube Studio を再起動してください',
  },
  { code: 'MODEL_NOT_SHOWN' },
)
const rejected = failed(refusalText(154), { code: 'MODEL_LOAD_REJECTED_BY_VTS' })

/** The caller keeps trying on `VTS_API_NOT_READY`, and stops once VTube Studio has refused the model. */
function describeFailure(error: unknown): AnyAnswer {
  if (!(error instanceof ActionFailure)) throw error
  return { ...error.result, code: error instanceof VtsRefusal ? 'MODEL_LOAD_REJECTED_BY_VTS' : 'VTS_API_NOT_READY' }
}

/*
 * Answers questions about VTube Studio's models and switches or reloads the one on stage. Reads go
 * straight to the session, and the list joins VTube Studio's answer with the model files found on
 * disk. Loading and reloading can outlast an action, so both work against a time budget and report
 * `loading` when it runs out too early. A load that is still running is remembered in module
 * state, which a later call for the same model picks up. `reloadInTime` and `loadFailures` also
 * serve the overlay actions.
 */
import path from 'node:path'
import { insideFolder } from '../../../platform/files.ts'
import { withTimeLimit } from '../../../shared/async/time-limit.ts'
import { textOf } from '../../../shared/records.ts'
import { type FailureText, failed } from '../../failures.ts'
import { projectedFolders } from '../../runtime/record.ts'
import type { Action, ActionContext } from '../action.ts'
import { cardImageOf } from '../card-image.ts'
import { currentModel, modelRecord, type StageModel } from '../current-model.ts'
import { ConnectionLost, refusalText, texts, VtsRefusal } from '../errors.ts'
import type { ModelChange } from '../hotkey-plan.ts'
import { listModelFiles, locationOf } from '../model-file.ts'
import { type LoadOutcome, loadModel, reloadModelWithChanges } from '../model-file-reload.ts'
import type { AnswerOf } from '../requests.ts'
import type { Session } from '../session.ts'

export interface ModelOnStage {
  readonly model: StageModel
}

export interface ModelList {
  readonly models: readonly VtsModelEntry[]
  /** The loaded model; empty when there is none. */
  readonly currentModelID: string
}

export interface VtsModelEntry {
  readonly modelID: string
  readonly modelName: string
  readonly vtsModelName: string
  /** The icon as a data address or file address; undefined when there is none. */
  readonly iconBase64: string | undefined
  readonly isBuiltinAsset: boolean
  /** The model's folder; empty when it wasn't found. */
  readonly path: string
  /**
   * Also `encrypted` when the model's file wasn't found and the scan of the folders had errors.
   */
  readonly source_type: 'encrypted' | 'plain'
}

const getCurrentModel: Action<ModelOnStage> = async ({ session }) => ({
  success: true,
  model: modelRecord(await currentModel(session)),
})

const availableModels: Action<ModelList> = async ({ session, installation }) => {
  const folders = await installation()
  // Errors of the scan are collected instead of thrown, so one unreadable folder doesn't cost the
  // whole list. They matter again below for models without a file.
  const errors: unknown[] = []
  const [{ availableModels: known }, files, encrypted] = await Promise.all([
    session.request('AvailableModelsRequest'),
    listModelFiles(folders.models, error => errors.push(error)),
    projectedFolders(folders.folder),
  ])
  const models = await Promise.all(
    known.map(async model => {
      const file = locationOf(model, files)
      const card = await modelCard(model, file ? path.dirname(file.path) : null, encrypted)
      // The model may be an encrypted one, which must not be shared
      return !file && errors.length > 0 ? { ...card, source_type: 'encrypted' as const } : card
    }),
  )
  return { success: true, models, currentModelID: known.find(({ modelLoaded }) => modelLoaded)?.modelID ?? '' }
}

type AvailableModel = AnswerOf<'AvailableModelsRequest'>['availableModels'][number]

async function modelCard(
  model: AvailableModel,
  folder: string | null,
  encrypted: ReadonlySet<string>,
): Promise<VtsModelEntry> {
  const { modelID, modelName, vtsModelName } = model
  // Without a folder there is no icon to look up, `path` stays empty, and the empty folder name
  // matches no built-in folder.
  const icon = folder && insideFolder(folder, model.vtsModelIconName)
  const image = icon ? await cardImageOf(icon) : {}
  // Built-in and encrypted models are recognised by the last part of the path: a folder
  // `models/hiyori_vts` gives `hiyori_vts`, which is in `builtinFolders`.
  const folderName = path.basename(folder ?? '')
  return {
    modelID,
    modelName,
    vtsModelName,
    iconBase64: image.thumbnailBase64 ?? image.thumbnailFileUrl,
    isBuiltinAsset: builtinFolders.has(folderName),
    path: folder ?? '',
    source_type: encrypted.has(folderName) ? 'encrypted' : 'plain',
  }
}

/** Folders of the models that come with VTube Studio. */
const builtinFolders = new Set(['akari_vts', 'hijiki_vts', 'hiyori_vts', 'tororo_vts', 'wanko_vts'])

const loadModelAction: Action<ModelOnStage> = async ({ session, payload, remaining }) => {
  const modelID = textOf(payload.model_id)
  if (modelID === '') return failed(refusalText(150))
  const before = await session.request('CurrentModelRequest')
  // A model that is already on stage is answered at once, without loading it again.
  if (before.modelLoaded && before.modelID === modelID) return { success: true, model: modelRecord(before) }
  // A point in time, not a duration. With 5000 ms remaining, the load may take 4900 ms, which
  // leaves 100 ms for the answer.
  const outcome = await loadOnce(session, modelID, Date.now() + remaining() - 100)
  if (outcome === 'refused') throw new VtsRefusal(154, 'No model is taken while a window is open')
  if (outcome !== 'loaded') return failed(loadFailures[outcome])
  return { success: true, model: modelRecord(await currentModel(session)) }
}

/**
 * Loads a model. When an earlier call for it timed out, waits for that load instead of starting another: VTube Studio
 * would load the model twice.
 */
async function loadOnce(session: Session, modelID: string, deadline: number): Promise<LoadOutcome> {
  if (loadingModel?.modelID === modelID && Date.now() - loadingModel.since < 60_000) {
    const outcome = await waitForModel(session, modelID, deadline)
    // Null means that another model is on stage, so the earlier load no longer counts and a new
    // one starts below.
    if (outcome) return outcome
  }
  // Set before the wait, so that a second call arriving meanwhile finds this load.
  loadingModel = { modelID, since: Date.now() }
  const outcome = await loadModel(session, modelID, deadline)
  // After `loading` the entry stays, and for 60 s from the start a repeated call waits instead of
  // loading.
  if (outcome !== 'loading') loadingModel = null
  return outcome
}
/**
 * Holds one load for the whole module; a load of another model replaces it.
 */
let loadingModel: { readonly modelID: string; readonly since: number } | null = null

/** Waits for a model that is already loading. Null when VTube Studio has loaded another one. */
async function waitForModel(session: Session, modelID: string, deadline: number): Promise<LoadOutcome | null> {
  while (Date.now() < deadline) {
    const model = await session.request('CurrentModelRequest')
    if (model.modelLoaded) return model.modelID === modelID ? 'loaded' : null
    // Any load event ends the wait. Which model it was is decided by the next request, not by the
    // event.
    await session.waitFor('ModelLoadedEvent', () => true, 500)
  }
  return 'loading'
}

const reloadModel: Action = async context => {
  const outcome = await reloadInTime(context)
  // Unlike `load_model`, `loading` counts as success here, because the reload goes on by itself.
  return outcome === 'loaded' || outcome === 'loading' ? { success: true } : failed(loadFailures[outcome])
}

/**
 * Reloads the current model. A big model takes longer than the action may: `loading` means that the reload goes on
 * after the answer.
 */
export async function reloadInTime(context: ActionContext, change?: ModelChange): Promise<LoadOutcome> {
  const { unlimitedSession, remaining, log } = context
  const installation = await context.installation()
  // Read after the installation is known, so the time spent on that is already taken off.
  const milliseconds = remaining() - 100
  let hasBegun = false
  // Listens before the reload starts; otherwise an early event could be missed and a running
  // reload would be reported as an error.
  const stopListening = unlimitedSession.on('ModelLoadedEvent', () => {
    hasBegun = true
  })
  // With 30,000 ms remaining, `milliseconds` is 29,900 and this is 10,000; with 5000 remaining,
  // both are 4900.
  const beginWithin = Math.min(milliseconds, 10_000)
  const work = { session: unlimitedSession, installation, change, beginWithin, returnWithin: 120_000, log }
  // Created once, so that the catch can tell this time limit by identity from a `ConnectionLost`
  // thrown by the reload itself.
  const timeUp = new ConnectionLost('The model is not back yet')
  try {
    // The `await` is needed: without it, the catch would miss a rejection and the listener would
    // be removed at once.
    return await withTimeLimit(reloadModelWithChanges(work), { milliseconds, error: () => timeUp })
  } catch (error) {
    if (error === timeUp && hasBegun) return 'loading'
    throw error
  } finally {
    stopListening()
  }
}

export const loadFailures: Readonly<Record<Exclude<LoadOutcome, 'loaded'>, FailureText>> = {
  loading: { zh: '模型仍在加载', en: 'The model is still being loaded', ja: 'モデルはまだ読み込み中です' },
  gone: texts.connectionLost,
  refused: refusalText(154),
  ignored: {
    zh: 'VTube Studio 没有加载模型',
    en: 'VTube Studio did not load the model',
    ja: 'VTube Studio がモデルを読み込みませんでした',
  },
}

export const modelActions = {
  get_current_model: getCurrentModel,
  available_models: availableModels,
  load_model: loadModelAction,
  reload_model: reloadModel,
}

import { versionOf } from '../../platform/file-lookup.ts'
import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { activeExpressions, type CurrentModel, currentModel } from './current-model.ts'
import { ConnectionLost, SessionClosed, VtsRefusal } from './errors.ts'
import { combineChanges, type ModelChange, withTriggers } from './hotkey-plan.ts'
import type { Installation } from './installation.ts'
import { listItems, windowRetryMs } from './items-on-stage.ts'
import {
  changeModelFile,
  type ModelConfigFile,
  readAgain,
  readModelFile,
  requireModelFile,
  waitUntilSaved,
} from './model-file.ts'
import {
  forgetOffStage,
  modelOffStage,
  noPendingWrites,
  pendingWrites,
  rememberOffStage,
  rememberSavesOnUnload,
  savesOnUnload,
} from './model-file-record.ts'
import type { Session } from './session.ts'

export interface ReloadOptions {
  /**
   * Pass `ActionContext.unlimitedSession` in an action: a model that was unloaded must be loaded again, however long it takes.
   */
  readonly session: Session
  readonly installation: Installation
  /** The change to write. Without it the reload still applies recorded key changes. */
  readonly change?: ModelChange
  /** Milliseconds to retry while VTube Studio refuses to begin. After that, the model is left as it is. */
  readonly beginWithin: number
  /** Milliseconds to retry while VTube Studio refuses to load the model again. */
  readonly returnWithin: number
  log(text: string): void
}

/**
 * `loading`: accepted, but not finished in time. `refused`: VTube Studio can't load a model now, but the file is
 * written. `ignored`: VTube Studio did nothing, or the user has loaded another model. `gone`: VTube Studio was closed.
 */
export type LoadOutcome = 'loaded' | 'loading' | 'refused' | 'ignored' | 'gone'

/** Changes the file of the current model and reloads the model, with its position and expressions. */
export function reloadModelWithChanges(options: ReloadOptions): Promise<LoadOutcome> {
  const beginBefore = Date.now() + options.beginWithin
  return reloadGate.run(() => reload(options, beginBefore))
}
/** Runs one reload at a time: two would unload each other's model. */
const reloadGate = new ExclusiveGate()

/** Resolves when no reload is running, so that no model is left unloaded. */
export function whenReloadsFinished(): Promise<void> {
  return reloadGate.idle()
}

/** Loads the model that an earlier process unloaded before it was ended. */
export async function returnMissingModel(
  session: Session,
  { models }: Installation,
  log: (text: string) => void,
): Promise<void> {
  const loadMissingModel = async () => {
    const modelID = await modelOffStage()
    if (modelID === null) return
    const isDeleted = await readModelFile(models, { modelID }).then(
      file => file === null,
      () => false,
    )
    if (!isDeleted) await returnModel(session, modelID, 10_000)
  }
  await reloadGate.run(loadMissingModel).catch(error => log(`The model was not brought back: ${errorText(error)}`))
}

async function reload(options: ReloadOptions, beginBefore: number): Promise<LoadOutcome> {
  const { session, installation } = options
  const stage = await readStage(session)
  const { model } = stage
  const file = await (options.change ? requireModelFile : readModelFile)(installation.models, model)
  const waiting = file ? await pendingWrites(model, file.content) : noPendingWrites
  const change = combineChanges(withTriggers(waiting.triggers), options.change ?? noChange)
  if (Date.now() > beginBefore) throw new ConnectionLost('VTube Studio was busy for too long')

  const isWaiting = waiting.triggers.size + waiting.changed.size > 0
  if (file) return writeAndReload(options, { file, change, isWaiting, stage }, beginBefore)
  return restored(options, stage, await load(session, model.modelID, beginBefore, Date.now() + maxLoadMs))
}
const noChange: ModelChange = model => ({ model, changes: [] })
const maxLoadMs = 60_000

/**
 * Loads a model and waits for it; an empty id unloads the current one. A model that was already loaded counts only once
 * it is loaded again.
 */
export function loadModel(session: Session, modelID: string, deadline: number): Promise<LoadOutcome> {
  return load(session, modelID, Math.min(deadline, Date.now() + 10_000), deadline)
}

async function load(session: Session, modelID: string, refusedUntil: number, deadline: number): Promise<LoadOutcome> {
  const began = Date.now()
  for (;;) {
    const requestedAt = Date.now()
    if (await isAccepted(session, modelID, deadline)) return waitUntilLoaded(session, modelID, requestedAt, deadline)
    if (Date.now() + 500 > refusedUntil) return 'refused'
    const isLong = Date.now() + 500 - began > windowRetryMs
    if (isLong && !(await listItems(session, {})).canLoadItemsRightNow) return 'refused'
    await delay(500)
  }
}

interface Write {
  readonly file: ModelConfigFile
  readonly change: ModelChange
  /** True when the file already has changes that VTube Studio has not loaded. */
  readonly isWaiting: boolean
  /** What viewers saw before the reload. */
  readonly stage: Stage
}

/**
 * Writes the file and reloads the model. Versions of VTube Studio that save the file on unloading would overwrite it,
 * so with them the model is unloaded first.
 */
async function writeAndReload(options: ReloadOptions, write: Write, beginBefore: number): Promise<LoadOutcome> {
  const { file, change, isWaiting, stage } = write
  const hasNews = isWaiting || change(file.content).changes.length > 0
  if (hasNews && (await savesOnUnload(stage.version))) return writeWhileOffStage(options, write, beginBefore)

  await changeModelFile(file, change)
  const versionBefore = await versionOf(file.path)
  const loaded = await load(options.session, file.modelID, beginBefore, Date.now() + maxLoadMs)
  const outcome = await restored(options, stage, loaded)
  const mayBeSavedOver = outcome === 'loaded' && hasNews
  if (mayBeSavedOver) await waitUntilSaved(file, versionBefore, await beginOfLoad(options.session))
  const savedOver = mayBeSavedOver && (await lacks(file, change))
  if (savedOver) await rememberSavesOnUnload(stage.version)
  if (!savedOver && outcome !== 'ignored') return outcome
  return writeWhileOffStage(options, write, Date.now() + options.returnWithin)
}

/** Returns the time at which VTube Studio began to load the current model, and so unloaded the one before. */
async function beginOfLoad(session: Session): Promise<number> {
  const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
  return Date.now() - (model ? model.timeSinceModelLoaded + model.modelLoadTime : 0)
}

async function writeWhileOffStage(
  options: ReloadOptions,
  { file, change, stage }: Write,
  refusedUntil: number,
): Promise<LoadOutcome> {
  const { session, returnWithin } = options
  await rememberOffStage(file.modelID)
  const versionBefore = await versionOf(file.path)
  const left = await load(session, '', refusedUntil, Date.now() + maxLoadMs)
  let outcome: LoadOutcome = 'refused'
  try {
    if (left === 'loaded') await waitUntilSaved(file, versionBefore, Date.now())
    await changeModelFile(file, change)
  } finally {
    outcome = await returnModel(session, file.modelID, returnWithin)
  }
  return restored(options, stage, left === 'loaded' ? outcome : 'refused')
}

async function returnModel(session: Session, modelID: string, refusedFor: number): Promise<LoadOutcome> {
  const outcome = await loadUnlessReplaced(session, modelID, Date.now() + refusedFor)
  if (outcome === 'loaded' || outcome === 'ignored') await forgetOffStage()
  return outcome
}

/** Loads the model, unless the user has loaded another one meanwhile. */
async function loadUnlessReplaced(session: Session, modelID: string, refusedUntil: number): Promise<LoadOutcome> {
  for (;;) {
    const requestedAt = Date.now()
    const deadline = requestedAt + maxLoadMs
    const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
    if (model?.modelLoaded) return model.modelID === modelID ? 'loaded' : 'ignored'
    if (model && (await isAccepted(session, modelID, deadline))) {
      return waitUntilLoaded(session, modelID, requestedAt, deadline)
    }
    if (Date.now() + 500 > refusedUntil) return 'refused'
    await delay(500)
  }
}

/**
 * True when the file lacks the change. False also when the file can't be read: a second reload would only interrupt the
 * stream again.
 */
async function lacks(file: ModelConfigFile, change: ModelChange): Promise<boolean> {
  const current = await readAgain(file).catch(() => null)
  return current !== null && change(current.content).changes.length > 0
}

/**
 * Sends the load request. False when VTube Studio refuses it for now. A request without an answer counts as accepted.
 */
async function isAccepted(session: Session, modelID: string, deadline: number): Promise<boolean> {
  try {
    await session.request('ModelLoadRequest', { modelID }, Math.max(deadline - Date.now(), 1))
    return true
  } catch (error) {
    if (isWithoutAnswer(error)) return true
    if (error instanceof VtsRefusal && (error.errorID === tooSoon || error.errorID === windowOpen)) return false
    throw error
  }
}
const tooSoon = 153
const windowOpen = 154
/** Milliseconds without a connection after which VTube Studio counts as closed. */
const maxDisconnectedMs = 2000

async function waitUntilLoaded(
  session: Session,
  modelID: string,
  requestedAt: number,
  deadline: number,
): Promise<LoadOutcome> {
  let quietSince = Date.now()
  for (;;) {
    const askedAt = Date.now()
    const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
    // The time until the answer doesn't count: VTube Studio is silent while it reads the files of a big model
    quietSince += Date.now() - askedAt
    if (!model && !(await session.connected(maxDisconnectedMs))) return 'gone'
    const isAfresh = model?.modelLoaded && model.timeSinceModelLoaded <= Date.now() - requestedAt
    if (modelID === '' ? model && !model.modelLoaded : isAfresh && model.modelID === modelID) return 'loaded'
    if (isAfresh) return 'ignored'
    const isOver = Date.now() >= deadline
    if (model?.modelLoaded && !isAfresh && (isOver || Date.now() - quietSince > 3000)) return 'ignored'
    if (isOver) return 'loading'
    await session.waitFor('ModelLoadedEvent', () => true, 200)
  }
}

interface Stage {
  readonly version: string
  readonly model: CurrentModel
  readonly activeExpressions: ReadonlySet<string>
}

async function readStage(session: Session): Promise<Stage> {
  const model = await currentModel(session)
  const { vTubeStudioVersion: version } = await session.request('APIStateRequest')
  return { version, model, activeExpressions: await activeExpressions(session) }
}

/** Gives a model that was loaded again its position and expressions back. Returns the outcome unchanged. */
async function restored({ session, log }: ReloadOptions, stage: Stage, outcome: LoadOutcome): Promise<LoadOutcome> {
  if (outcome === 'loaded') {
    await restoreStage(session, stage).catch(error => log(`The stage was not put back: ${errorText(error)}`))
  }
  return outcome
}

async function restoreStage(session: Session, stage: Stage): Promise<void> {
  const { positionX, positionY, rotation, size } = stage.model.modelPosition
  const now = (await session.request('CurrentModelRequest')).modelPosition
  const hasMoved = [
    now.positionX - positionX,
    now.positionY - positionY,
    now.rotation - rotation,
    now.size - size,
  ].some(difference => Math.abs(difference) > 0.01)
  if (hasMoved) {
    await session.request('MoveModelRequest', {
      timeInSeconds: 0,
      valuesAreRelativeToModel: false,
      positionX,
      positionY,
      rotation,
      size,
    })
  }
  const { expressions } = await session.request('ExpressionStateRequest', { details: false })
  for (const { file, active } of expressions) {
    const wasActive = stage.activeExpressions.has(file)
    if (active === wasActive) continue
    await session.request('ExpressionActivationRequest', { expressionFile: file, active: wasActive, fadeTime: 0.25 })
  }
}

/** Returns null for a request whose answer was lost. Throws all other errors. */
export function withoutAnswer(error: unknown): null {
  if (!isWithoutAnswer(error)) throw error
  return null
}

function isWithoutAnswer(error: unknown): boolean {
  return error instanceof ConnectionLost && !(error instanceof SessionClosed)
}

import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { activeExpressions, type CurrentModel, currentModel } from './current-model.ts'
import { ConnectionLost, SessionClosed, VtsRefusal } from './errors.ts'
import { inTurn, type ModelChange, withTriggers } from './hotkey-plan.ts'
import type { Installation } from './installation.ts'
import { listItems, windowPatience } from './items-on-stage.ts'
import {
  changeModelFile,
  type ModelFile,
  readAgain,
  readModelFile,
  requireModelFile,
  waitUntilQuiet,
} from './model-file.ts'
import {
  forgetOffStage,
  modelOffStage,
  nothingWaits,
  rememberOffStage,
  rememberSavesOnUnload,
  savesOnUnload,
  waitingWrites,
} from './model-file-record.ts'
import type { Session } from './session.ts'

export interface ReloadOptions {
  /** The lasting one, also for an action: a model that has left the stage must come back. */
  readonly session: Session
  readonly installation: Installation
  /** What the file must hold. A reload without wishes of its own still carries the key changes that wait. */
  readonly change?: ModelChange
  /** How long VTube Studio may refuse to begin, in milliseconds. Nothing happens on stage after that. */
  readonly beginWithin: number
  /** How long it may refuse to take the model back. */
  readonly returnWithin: number
  log(text: string): void
}

/**
 * `loading`: accepted, but not done when the time was up. `refused`: VTube Studio loads no model now; what was to be
 * written is written. `ignored`: it answered and did nothing, or somebody else has loaded another model. `gone`: it was
 * closed meanwhile.
 */
export type LoadOutcome = 'loaded' | 'loading' | 'refused' | 'ignored' | 'gone'

/** Writes the file of the model on stage and has VTube Studio load the model again, with its place and expressions. */
export function reloadModelWithChanges(options: ReloadOptions): Promise<LoadOutcome> {
  const beginBefore = Date.now() + options.beginWithin
  return stageWork.run(() => reload(options, beginBefore))
}
/** Two at once would take the model from each other. */
const stageWork = new ExclusiveGate()

/** Settles when no model is missing on stage because of us. */
export function stageAtRest(): Promise<void> {
  return stageWork.idle()
}

/** For the next process, when one was ended while it had the model off the stage. */
export async function returnMissingModel(
  session: Session,
  { models }: Installation,
  log: (text: string) => void,
): Promise<void> {
  const bringBack = async () => {
    const modelID = await modelOffStage()
    if (modelID !== null && (await readModelFile(models, { modelID }))) await returnModel(session, modelID, 10_000)
  }
  await stageWork.run(bringBack).catch(error => log(`The model was not brought back: ${errorText(error)}`))
}

async function reload(options: ReloadOptions, beginBefore: number): Promise<LoadOutcome> {
  const { session, installation } = options
  const stage = await lookAtStage(session)
  const { model } = stage
  const file = await (options.change ? requireModelFile : readModelFile)(installation.models, model)
  const waiting = file ? await waitingWrites(model, file.content) : nothingWaits
  const change = inTurn(withTriggers(waiting.triggers), options.change ?? nothing)
  if (Date.now() > beginBefore) throw new ConnectionLost('VTube Studio was busy for too long')

  const isWaiting = waiting.triggers.size + waiting.changed.size > 0
  const outcome = file
    ? await writeAndReload(options, { file, change, isWaiting, version: stage.version }, beginBefore)
    : await load(session, model.modelID, beginBefore, Date.now() + longestLoad)
  if (outcome === 'loaded') {
    await putBack(session, stage).catch(error => options.log(`The stage was not put back: ${errorText(error)}`))
  }
  return outcome
}
const nothing: ModelChange = model => ({ model, changes: [] })
const longestLoad = 60_000

/** Loads a model, or empties the stage for an empty id, and waits for it. It counts only when it is loaded afresh. */
export function loadModel(session: Session, modelID: string, deadline: number): Promise<LoadOutcome> {
  return load(session, modelID, Math.min(deadline, Date.now() + 10_000), deadline)
}

async function load(session: Session, modelID: string, refusedUntil: number, deadline: number): Promise<LoadOutcome> {
  const began = Date.now()
  for (;;) {
    const asked = Date.now()
    if (await isAccepted(session, modelID, deadline)) return waitUntilLoaded(session, modelID, asked, deadline)
    if (Date.now() + 500 > refusedUntil) return 'refused'
    const isLong = Date.now() + 500 - began > windowPatience
    if (isLong && !(await listItems(session, {})).canLoadItemsRightNow) return 'refused'
    await delay(500)
  }
}

interface Write {
  readonly file: ModelFile
  readonly change: ModelChange
  /** Whether the file already holds something that VTube Studio has not read yet. */
  readonly isWaiting: boolean
  /** Of VTube Studio. */
  readonly version: string
}

/** Some versions save the file while they unload the model, over what we wrote: there the model must go first. */
async function writeAndReload(options: ReloadOptions, write: Write, beginBefore: number): Promise<LoadOutcome> {
  const { file, change, isWaiting, version } = write
  const hasNews = isWaiting || change(file.content).changes.length > 0
  if (hasNews && (await savesOnUnload(version))) return writeWhileOffStage(options, write, beginBefore)

  await changeModelFile(file, change)
  const outcome = await load(options.session, file.modelID, beginBefore, Date.now() + longestLoad)
  const savedOver = outcome === 'loaded' && (await lacks(file, change))
  if (savedOver) await rememberSavesOnUnload(version)
  if (!savedOver && outcome !== 'ignored') return outcome
  return writeWhileOffStage(options, write, Date.now() + options.returnWithin)
}

async function writeWhileOffStage(
  { session, returnWithin }: ReloadOptions,
  { file, change }: Write,
  refusedUntil: number,
): Promise<LoadOutcome> {
  await rememberOffStage(file.modelID)
  const left = await load(session, '', refusedUntil, Date.now() + longestLoad)
  let outcome: LoadOutcome = 'refused'
  try {
    if (left === 'loaded') await waitUntilQuiet(file)
    await changeModelFile(file, change)
  } finally {
    outcome = await returnModel(session, file.modelID, returnWithin)
  }
  return left === 'loaded' ? outcome : 'refused'
}

async function returnModel(session: Session, modelID: string, refusedFor: number): Promise<LoadOutcome> {
  const outcome = await fillStage(session, modelID, Date.now() + refusedFor)
  if (outcome === 'loaded' || outcome === 'ignored') await forgetOffStage()
  return outcome
}

/** Whoever has put another model on the empty stage has the last word. */
async function fillStage(session: Session, modelID: string, refusedUntil: number): Promise<LoadOutcome> {
  for (;;) {
    const asked = Date.now()
    const deadline = asked + longestLoad
    const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
    if (model?.modelLoaded) return model.modelID === modelID ? 'loaded' : 'ignored'
    if (model && (await isAccepted(session, modelID, deadline))) {
      return waitUntilLoaded(session, modelID, asked, deadline)
    }
    if (Date.now() + 500 > refusedUntil) return 'refused'
    await delay(500)
  }
}

async function lacks(file: ModelFile, change: ModelChange): Promise<boolean> {
  const current = await readAgain(file)
  return current !== null && change(current.content).changes.length > 0
}

/** A load whose answer is lost may have begun all the same. */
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
/** A connection that only broke is back sooner. */
const longestAbsence = 2000

async function waitUntilLoaded(
  session: Session,
  modelID: string,
  asked: number,
  deadline: number,
): Promise<LoadOutcome> {
  const answered = Date.now()
  for (;;) {
    const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
    if (!model && !(await session.connected(longestAbsence))) return 'gone'
    const isAfresh = model?.modelLoaded && model.timeSinceModelLoaded <= Date.now() - asked
    if (modelID === '' ? model && !model.modelLoaded : isAfresh && model.modelID === modelID) return 'loaded'
    if (isAfresh) return 'ignored'
    const isOver = Date.now() >= deadline
    if (model?.modelLoaded && !isAfresh && (isOver || Date.now() - answered > 3000)) return 'ignored'
    if (isOver) return 'loading'
    await session.waitFor('ModelLoadedEvent', () => true, 200)
  }
}

interface Stage {
  readonly version: string
  readonly model: CurrentModel
  readonly activeExpressions: ReadonlySet<string>
}

async function lookAtStage(session: Session): Promise<Stage> {
  const model = await currentModel(session)
  const { vTubeStudioVersion: version } = await session.request('APIStateRequest')
  return { version, model, activeExpressions: await activeExpressions(session) }
}

async function putBack(session: Session, stage: Stage): Promise<void> {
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

/** For a request whose answer may be lost. */
export function withoutAnswer(error: unknown): null {
  if (!isWithoutAnswer(error)) throw error
  return null
}

function isWithoutAnswer(error: unknown): boolean {
  return error instanceof ConnectionLost && !(error instanceof SessionClosed)
}

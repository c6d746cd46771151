import { delay } from '../../app/shared/async/time-limit.ts'
import { errorText } from '../../app/shared/results.ts'
import { type CurrentModel, currentModel } from './current-model.ts'
import { ActionFailure, ConnectionLost, VtsRefusal } from './errors.ts'
import { inTurn, type ModelChange, withTriggers } from './hotkey-plan.ts'
import type { Installation } from './installation.ts'
import { changeModelFile, type ModelFile, readAgain, readModelFile, waitUntilQuiet } from './model-file.ts'
import { forgetWrites, rememberSavesOnUnload, savesOnUnload, waitingWrites } from './model-file-record.ts'
import type { Session } from './session.ts'

export interface ReloadOptions {
  readonly session: Session
  readonly installation: Installation
  /** What the file must hold. A reload without wishes of its own still carries the key changes that wait. */
  readonly change?: ModelChange
  readonly milliseconds: number
  log(text: string): void
}

/**
 * `loading`: accepted, but not done when the time was up. `refused`: VTube Studio loads no model now; what was to be
 * written is written. `ignored`: it answered and did nothing.
 */
export type LoadOutcome = 'loaded' | 'loading' | 'refused' | 'ignored'

/** Writes the file of the model on stage and has VTube Studio load the model again, with its place and expressions. */
export async function reloadModelWithChanges(options: ReloadOptions): Promise<LoadOutcome> {
  const { session, installation } = options
  const deadline = Date.now() + options.milliseconds
  const stage = await lookAtStage(session)
  const { model } = stage
  const file = await readModelFile(installation.models, model)
  if (!file && options.change) throw modelFileMissing()

  const waiting = await waitingWrites(model.modelID, Date.now() - model.timeSinceModelLoaded)
  const change = inTurn(withTriggers(waiting.triggers), options.change ?? nothing)
  const outcome = file
    ? await writeAndReload(session, file, change, deadline)
    : await loadModel(session, model.modelID, deadline)
  if (outcome !== 'loaded') return outcome
  await forgetWrites(model.modelID)
  await putBack(session, stage).catch(error => options.log(`The stage was not put back: ${errorText(error)}`))
  return outcome
}
const nothing: ModelChange = model => ({ model, changes: [] })

/** Loads a model, or empties the stage for an empty id, and waits for it. It counts only when it is loaded afresh. */
export async function loadModel(session: Session, modelID: string, deadline: number): Promise<LoadOutcome> {
  const refusedUntil = Math.min(deadline, Date.now() + 10_000)
  for (;;) {
    const asked = Date.now()
    if (await isAccepted(session, modelID, deadline)) return waitUntilLoaded(session, modelID, asked, deadline)
    if (Date.now() + 500 > refusedUntil) return 'refused'
    await delay(500)
  }
}

export function modelFileMissing(): ActionFailure {
  return new ActionFailure({
    zh: '找不到当前模型的配置文件',
    en: 'The configuration file of the current model was not found',
  })
}

/** Some versions save the file while they unload the model, over what we wrote: there the model must go first. */
async function writeAndReload(
  session: Session,
  file: ModelFile,
  change: ModelChange,
  deadline: number,
): Promise<LoadOutcome> {
  const { vTubeStudioVersion } = await session.request('APIStateRequest')
  const hasChanges = change(file.content).changes.length > 0
  if (!hasChanges || !(await savesOnUnload(vTubeStudioVersion))) {
    await changeModelFile(file, change)
    const outcome = await loadModel(session, file.modelID, deadline)
    const savedOver = outcome === 'loaded' && (await lacks(file, change))
    if (savedOver) await rememberSavesOnUnload(vTubeStudioVersion)
    if (!savedOver && outcome !== 'ignored') return outcome
  }
  const emptied = await loadModel(session, '', deadline)
  await waitUntilQuiet(file)
  await changeModelFile(file, change)
  return emptied === 'loaded' ? loadModel(session, file.modelID, deadline) : 'refused'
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
    if (error instanceof ConnectionLost) return true
    if (error instanceof VtsRefusal && (error.errorID === tooSoon || error.errorID === windowOpen)) return false
    throw error
  }
}
const tooSoon = 153
const windowOpen = 154

async function waitUntilLoaded(
  session: Session,
  modelID: string,
  asked: number,
  deadline: number,
): Promise<LoadOutcome> {
  const answered = Date.now()
  for (;;) {
    const model = await session.request('CurrentModelRequest').catch(withoutAnswer)
    const isAfresh = model?.modelLoaded && model.timeSinceModelLoaded <= Date.now() - asked
    if (modelID === '' ? model && !model.modelLoaded : isAfresh && model.modelID === modelID) return 'loaded'
    const isOver = Date.now() >= deadline
    if (model?.modelLoaded && !isAfresh && (isOver || Date.now() - answered > 3000)) return 'ignored'
    if (isOver) return 'loading'
    await session.waitFor('ModelLoadedEvent', () => true, 200)
  }
}

interface Stage {
  readonly model: CurrentModel
  readonly activeExpressions: ReadonlySet<string>
}

async function lookAtStage(session: Session): Promise<Stage> {
  const model = await currentModel(session)
  const { expressions } = await session.request('ExpressionStateRequest', { details: false })
  return { model, activeExpressions: new Set(expressions.filter(({ active }) => active).map(({ file }) => file)) }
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

function withoutAnswer(error: unknown): null {
  if (!(error instanceof ConnectionLost)) throw error
  return null
}

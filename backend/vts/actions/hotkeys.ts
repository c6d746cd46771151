import { versionOf } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Action, ActionContext } from '../action.ts'
import {
  activeExpressions,
  type CurrentModel,
  currentModel,
  hotkeysOfModel,
  modelRecord,
  type StageModel,
} from '../current-model.ts'
import { ActionFailure, failed, failureOf, refusalText, VtsRefusal } from '../errors.ts'
import { hotkeysOf, inTurn, type ModelChange, missingHotkeyIDs, withoutTriggers, withTriggers } from '../hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from '../hotkey-triggers.ts'
import type { Installation } from '../installation.ts'
import { changeModelFile, readAgain, readModelFile, requireModelFile } from '../model-file.ts'
import { waitingWrites } from '../model-file-record.ts'
import type { Session } from '../session.ts'
import { jsonOf } from './payload.ts'

export interface HotkeyList {
  readonly model: StageModel
  readonly hotkeys: readonly Hotkey[]
}

export interface Hotkey {
  readonly hotkeyID: string
  readonly name: string
  /** What it shows or plays, such as the file of an expression; empty where it needs none. */
  readonly file: string
  /** VTube Studio's own word, such as `ToggleExpression` or `RemoveAllExpressions`. */
  readonly type: string
  readonly triggers: KeyTriggers
  /** Whether its expression shows now. */
  readonly active: boolean
}

export interface ExpressionStates {
  /** By the file of the expression. */
  readonly expressionStates: Readonly<Record<string, boolean>>
}

export interface DeactivatedExpressions {
  readonly deactivated: number
  /** Files of those that still show. */
  readonly failed: readonly string[]
}

export interface ClearedTriggers {
  readonly cleared: number
}

const getHotkeys: Action<HotkeyList> = async ({ session, installation }) => {
  const [model, remembered, activeFiles] = await Promise.all([
    currentModel(session),
    session.recall(hotkeysOfModel),
    activeExpressions(session),
  ])
  // Read while the model changed
  const isStale = remembered.modelID !== model.modelID
  const { availableHotkeys } = isStale ? await session.recall(hotkeysOfModel) : remembered
  const triggers = await triggersOf(model, installation)
  const hotkeys = availableHotkeys.map(({ hotkeyID, name, file, type }) => ({
    hotkeyID,
    name,
    file,
    type,
    triggers: triggers.get(hotkeyID) ?? noTriggers,
    active: type === 'ToggleExpression' && activeFiles.has(file),
  }))
  return { success: true, model: modelRecord(model), hotkeys }
}

const triggerHotkey: Action = async ({ session, payload }) => {
  const hotkeyID = textOf(payload.hotkey_id)
  if (hotkeyID === '') return failed(refusalText(202))
  await fireHotkey(session, hotkeyID)
  return { success: true }
}

/** Sent a second time only when VTube Studio says that it has not carried out the first. */
export async function fireHotkey(session: Session, hotkeyID: string): Promise<void> {
  try {
    await session.request('HotkeyTriggerRequest', { hotkeyID })
  } catch (error) {
    if (!(error instanceof VtsRefusal && (error.errorID === queueFull || error.errorID === justFired))) throw error
    await delay(200)
    await session.request('HotkeyTriggerRequest', { hotkeyID })
  }
}
const queueFull = 200
const justFired = 203

const expressionState: Action<ExpressionStates> = async ({ session }) => {
  const { expressions } = await session.request('ExpressionStateRequest', { details: false })
  return { success: true, expressionStates: Object.fromEntries(expressions.map(({ file, active }) => [file, active])) }
}

const deactivateAllExpressions: Action<DeactivatedExpressions> = async ({ session }) => {
  const files = [...(await activeExpressions(session))]
  const refusals = await Promise.all(
    files.map(expressionFile =>
      session.request('ExpressionActivationRequest', { expressionFile, active: false }).then(
        () => null,
        (error: unknown) => ({ expressionFile, error }),
      ),
    ),
  )
  const refused = refusals.filter(refusal => refusal !== null)
  const counts = {
    deactivated: files.length - refused.length,
    failed: refused.map(({ expressionFile }) => expressionFile),
  }
  return refused[0] ? { ...failureOf(refused[0].error), ...counts, success: false } : { ...counts, success: true }
}

const updateHotkeyTriggers: Action = context => {
  const { hotkey_id, triggers_json } = context.payload
  return bindKeys(context, { [textOf(hotkey_id)]: jsonOf(triggers_json) })
}

const updateMultipleHotkeyTriggers: Action = context => {
  const updates = jsonOf(context.payload.updates_json)
  return bindKeys(context, isRecord(updates) ? updates : {})
}

/** Valid once the model has been loaded again. */
async function bindKeys(context: ActionContext, wanted: UnknownRecord): Promise<Answer> {
  const updates = new Map(Object.entries(wanted).map(([id, keys]) => [id, keysOf(keys)]))
  if (updates.size === 0) return failed(refusalText(202))
  const { file, chosen } = await keysOnStage(context)
  const missing = missingHotkeyIDs(file.content, updates.keys())
  if (missing.length > 0) return failed(refusalText(202), { missingHotkeyIDs: missing })
  await changeModelFile(file, inTurn(chosen, withTriggers(updates)))
  return { success: true }
}

const clearAllTriggers: Action<ClearedTriggers> = async context => {
  const { file, chosen } = await keysOnStage(context)
  const changes = await changeModelFile(file, inTurn(chosen, withoutTriggers))
  return { success: true, cleared: new Set(changes.map(({ hotkeyID }) => hotkeyID)).size }
}

/** The file of the model on stage, and the keys chosen earlier that VTube Studio may have saved over there. */
async function keysOnStage({ session, installation }: ActionContext) {
  const model = await currentModel(session)
  const file = await requireModelFile((await installation()).models, model)
  const chosen: ModelChange = withTriggers((await waitingWrites(model, file.content)).triggers)
  return { file, chosen }
}

function keysOf(value: unknown): KeyTriggers {
  const keys = checkedTriggers(value)
  if (keys) return keys
  throw new ActionFailure({
    zh: 'VTube Studio 不支持这些按键',
    en: 'VTube Studio cannot use these keys; choose letters, digits, function keys or the number pad',
    ja: 'VTube Studio はこのキーを使用できません。文字、数字、ファンクションキー、テンキーから選んでください',
  })
}

const noTriggers: KeyTriggers = { Trigger1: '', Trigger2: '', Trigger3: '' }

/** The panel asks every few seconds, so the file is read only when it has changed. */
async function triggersOf(
  model: CurrentModel,
  installation: () => Promise<Installation>,
): Promise<ReadonlyMap<string, KeyTriggers>> {
  if (lastRead?.modelID === model.modelID && lastRead.version === (await versionOf(lastRead.path))) {
    return lastRead.triggers
  }
  const folder = await installation().catch(() => null)
  const found = folder && (await readModelFile(folder.models, model))
  if (!found) return new Map()
  // Whoever writes from here on changes the version, so the file is read once more after it.
  const version = await versionOf(found.path)
  const file = (await readAgain(found)) ?? found
  const waiting = await waitingWrites(model, file.content)
  const written = hotkeysOf(file.content).map(hotkey => [textOf(hotkey.HotkeyID), shownTriggers(hotkey)] as const)
  const triggers = new Map([...written, ...waiting.triggers])
  lastRead = { modelID: model.modelID, path: file.path, version, triggers }
  return triggers
}
let lastRead: LastRead | undefined

interface LastRead {
  readonly modelID: string
  readonly path: string
  readonly version: string
  readonly triggers: ReadonlyMap<string, KeyTriggers>
}

/** As they stand in the file, also keys that only a newer VTube Studio knows. */
function shownTriggers({ Triggers }: UnknownRecord): KeyTriggers {
  const keys = isRecord(Triggers) ? Triggers : {}
  return { Trigger1: textOf(keys.Trigger1), Trigger2: textOf(keys.Trigger2), Trigger3: textOf(keys.Trigger3) }
}

export const hotkeyActions = {
  get_hotkeys: getHotkeys,
  trigger_hotkey: triggerHotkey,
  expression_state: expressionState,
  deactivate_all_expressions: deactivateAllExpressions,
  update_hotkey_triggers: updateHotkeyTriggers,
  update_multiple_hotkey_triggers: updateMultipleHotkeyTriggers,
  clear_all_triggers: clearAllTriggers,
}

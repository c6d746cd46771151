import { versionOf } from '../../../platform/file-lookup.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { ActionFailure, failed, failureOf } from '../../failures.ts'
import type { Action, ActionContext } from '../action.ts'
import {
  activeExpressions,
  type CurrentModel,
  currentModel,
  hotkeysOfModel,
  modelRecord,
  type StageModel,
} from '../current-model.ts'
import { refusalText, VtsRefusal } from '../errors.ts'
import {
  combineChanges,
  hotkeysOf,
  type ModelChange,
  missingHotkeyIDs,
  withoutTriggers,
  withTriggers,
} from '../hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from '../hotkey-triggers.ts'
import type { Installation } from '../installation.ts'
import { changeModelFile, readAgain, readModelFile, requireModelFile } from '../model-file.ts'
import { pendingWrites } from '../model-file-record.ts'
import type { Session } from '../session.ts'
import { jsonOf } from './payload.ts'

export interface HotkeyList {
  readonly model: StageModel
  readonly hotkeys: readonly Hotkey[]
}

export interface Hotkey {
  readonly hotkeyID: string
  readonly name: string
  /** The file that the hotkey uses, such as that of an expression; else empty. */
  readonly file: string
  /** VTube Studio's own name for the type, such as `ToggleExpression` or `RemoveAllExpressions`. */
  readonly type: string
  readonly triggers: KeyTriggers
  readonly active: boolean
  /**
   * True when the expression stays active until the hotkey is pressed again. False while the model's file can't be
   * read.
   */
  readonly staysOn: boolean
}

export interface ExpressionStates {
  /** The key is the file name of the expression. */
  readonly expressionStates: Readonly<Record<string, boolean>>
}

export interface DeactivatedExpressions {
  readonly deactivated: number
  /** File names of the expressions that are still active. */
  readonly failed: readonly string[]
}

export interface ClearedTriggers {
  readonly cleared: number
}

const getHotkeys: Action<HotkeyList> = async ({ session, installation }) => {
  const [model, cachedHotkeys, activeFiles] = await Promise.all([
    currentModel(session),
    session.readCached(hotkeysOfModel),
    activeExpressions(session),
  ])
  // The model changed between the requests
  const isStale = cachedHotkeys.modelID !== model.modelID
  const { availableHotkeys } = isStale ? await session.readCached(hotkeysOfModel) : cachedHotkeys
  const { triggers, staying } = await hotkeysInFile(model, installation).catch(() => lastKnown(model))
  const hotkeys = availableHotkeys.map(({ hotkeyID, name, file, type }) => ({
    hotkeyID,
    name,
    file,
    type,
    triggers: triggers.get(hotkeyID) ?? noTriggers,
    active: type === 'ToggleExpression' && activeFiles.has(file),
    staysOn: staying.has(hotkeyID),
  }))
  return { success: true, model: modelRecord(model), hotkeys }
}

const triggerHotkey: Action = async ({ session, payload }) => {
  const hotkeyID = textOf(payload.hotkey_id)
  if (hotkeyID === '') return failed(refusalText(202))
  await fireHotkey(session, hotkeyID)
  return { success: true }
}

/**
 * Triggers a hotkey. Retries only when VTube Studio says that it did not run it: a second trigger would undo a toggle.
 */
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

/** Stores new keys in the model's file. They work after the model's next reload. */
async function bindKeys(context: ActionContext, wanted: UnknownRecord): Promise<Answer> {
  const updates = new Map(Object.entries(wanted).map(([id, keys]) => [id, keysOf(keys)]))
  if (updates.size === 0) return failed(refusalText(202))
  const { file, chosen } = await keysOfCurrentModel(context)
  const missing = missingHotkeyIDs(file.content, updates.keys())
  if (missing.length > 0) return failed(refusalText(202), { missingHotkeyIDs: missing })
  await changeModelFile(file, combineChanges(chosen, withTriggers(updates)))
  return { success: true }
}

const clearAllTriggers: Action<ClearedTriggers> = async context => {
  const { file, chosen } = await keysOfCurrentModel(context)
  const changes = await changeModelFile(file, combineChanges(chosen, withoutTriggers))
  return { success: true, cleared: new Set(changes.map(({ hotkeyID }) => hotkeyID)).size }
}

/** Returns the current model's file, and a change that restores keys which VTube Studio may have overwritten there. */
async function keysOfCurrentModel({ session, installation }: ActionContext) {
  const model = await currentModel(session)
  const file = await requireModelFile((await installation()).models, model)
  const chosen: ModelChange = withTriggers((await pendingWrites(model, file.content)).triggers)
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

/**
 * Returns the keys from the model's file. Reads it only when it has changed, since the panel asks every few seconds.
 */
async function hotkeysInFile(
  model: CurrentModel,
  installation: () => Promise<Installation>,
): Promise<Pick<LastRead, 'triggers' | 'staying'>> {
  if (lastRead?.modelID === model.modelID && lastRead.version === (await versionOf(lastRead.path))) return lastRead
  const folder = await installation().catch(() => null)
  const found = folder && (await readModelFile(folder.models, model))
  if (!found) return lastKnown(model)
  // Take the version before reading: a later change then has another version, and the file is read again
  const version = await versionOf(found.path)
  const file = (await readAgain(found)) ?? found
  const waiting = await pendingWrites(model, file.content)
  const hotkeys = hotkeysOf(file.content)
  const written = hotkeys.map(hotkey => [textOf(hotkey.HotkeyID), shownTriggers(hotkey)] as const)
  const triggers = new Map([...written, ...waiting.triggers])
  const staying = new Set(hotkeys.filter(staysOn).map(({ HotkeyID }) => textOf(HotkeyID)))
  lastRead = { modelID: model.modelID, path: file.path, version, triggers, staying }
  return lastRead
}
let lastRead: LastRead | undefined

/** Returns what was last read for the model, for the time that its file can't be read. */
function lastKnown({ modelID }: CurrentModel): Pick<LastRead, 'triggers' | 'staying'> {
  return lastRead?.modelID === modelID ? lastRead : { triggers: new Map(), staying: new Set() }
}

interface LastRead {
  readonly modelID: string
  readonly path: string
  readonly version: string
  readonly triggers: ReadonlyMap<string, KeyTriggers>
  /** Ids of the hotkeys whose expression stays active until they are pressed again. */
  readonly staying: ReadonlySet<string>
}

/**
 * False for hotkeys that switch their expression off by themselves: after some seconds, or when the key is released.
 */
function staysOn({ Action, DeactivateAfterSeconds, DeactivateAfterKeyUp }: UnknownRecord): boolean {
  return Action === 'ToggleExpression' && !DeactivateAfterSeconds && !DeactivateAfterKeyUp
}

/** Returns the keys as they are in the file, including keys that only newer versions of VTube Studio have. */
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

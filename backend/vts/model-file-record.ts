import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'
import { hotkeysOf, type ModelPlan } from './hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from './hotkey-triggers.ts'

/**
 * VTube Studio shows neither the keys nor the overlay values of its hotkeys, and it saves a model's file over what we
 * wrote there. So we remember what we wrote and when: it waits until the model has been loaded with it.
 */
export interface WaitingWrites {
  /** Keys that the user has chosen. They may have to be written to the file once more. */
  readonly triggers: ReadonlyMap<string, KeyTriggers>
  /** Hotkeys that VTube Studio has, but still with their old content. */
  readonly changed: ReadonlySet<string>
}

export const nothingWaits: WaitingWrites = { triggers: new Map(), changed: new Set() }

const storedIn = 'model_file_writes.json'

export interface LoadedModel {
  readonly modelID: string
  /** In milliseconds; infinite for a model that is not on stage. */
  readonly timeSinceModelLoaded: number
}

/** `file` is the content of the model's file now. */
export async function waitingWrites(model: LoadedModel, file: UnknownRecord): Promise<WaitingWrites> {
  const { modelID, timeSinceModelLoaded } = model
  const loadedAt = Date.now() - timeSinceModelLoaded
  const writes = writesOf(await readRecord(), modelID)
  const settled = Object.keys(writes).filter(id => !isWaiting(writes[id] ?? {}, hotkeyIn(file, id), loadedAt))
  // what has arrived must not seem lost when the user goes back to the old keys later on
  if (settled.length > 0) await forgetWrites(modelID, writes, settled)
  const waiting = Object.entries(writes).filter(([id]) => !settled.includes(id))
  const triggers = waiting.map(([id, write]) => [id, checkedTriggers(write.triggers)] as const)
  return {
    triggers: new Map(triggers.filter((entry): entry is [string, KeyTriggers] => entry[1] !== null)),
    changed: new Set(waiting.filter(([, write]) => write.triggers === undefined).map(([id]) => id)),
  }
}

/**
 * Keys wait until a load that came after them has found them in the file. Where the file has the old ones again, VTube
 * Studio has saved over ours; any others are a newer choice of the user.
 */
function isWaiting(write: UnknownRecord, hotkey: UnknownRecord | undefined, loadedAt: number): boolean {
  const isLoaded = loadedAt > Number(write.at)
  if (write.triggers === undefined) return !isLoaded
  const keys = keysOf(hotkey)
  if (!hotkey || keys === null) return false
  if (keys === keysOf({ Triggers: write.triggers })) return !isLoaded
  return Array.isArray(write.before) && write.before.includes(keys)
}

/** Models that have keys waiting, whether VTube Studio runs or not. */
export async function modelsWithWaitingKeys(): Promise<readonly string[]> {
  const record = await readRecord()
  return Object.keys(modelsOf(record)).filter(modelID =>
    Object.values(writesOf(record, modelID)).some(write => write.triggers !== undefined),
  )
}

/** `before` is the content that the plan was made from. */
export async function rememberWrites(modelID: string, before: UnknownRecord, plan: ModelPlan): Promise<void> {
  const hidden = plan.changes.filter(change => change.kind === 'triggers' || change.action === 'changed')
  if (hidden.length === 0) return
  const at = Date.now()
  await changeRecord(record => {
    const writes = { ...writesOf(record, modelID) }
    for (const { kind, hotkeyID } of hidden) {
      const earlier = writes[hotkeyID]
      const triggers = kind === 'triggers' ? hotkeyIn(plan.model, hotkeyID)?.Triggers : earlier?.triggers
      // VTube Studio may still hold any of the keys that were there since its last load
      const known = Array.isArray(earlier?.before) ? earlier.before : []
      const old = [...new Set([...known, keysOf(hotkeyIn(before, hotkeyID))])]
      // Taken back before VTube Studio has seen anything else
      if (triggers !== undefined && old[0] === keysOf({ Triggers: triggers })) delete writes[hotkeyID]
      else writes[hotkeyID] = triggers === undefined ? { at } : { at, triggers, before: old }
    }
    return { ...record, models: { ...modelsOf(record), [modelID]: writes } }
  })
}

/** For a model that goes back to an earlier state. */
export async function forgetWritesOf(modelID: string): Promise<void> {
  const writes = writesOf(await readRecord(), modelID)
  if (Object.keys(writes).length > 0) await forgetWrites(modelID, writes, Object.keys(writes))
}

/** Those that have been written anew since the look stay. */
async function forgetWrites(modelID: string, seen: Record<string, UnknownRecord>, ids: readonly string[]) {
  await changeRecord(record => {
    const writes = writesOf(record, modelID)
    const left = Object.entries(writes).filter(([id, { at }]) => !ids.includes(id) || at !== seen[id]?.at)
    const { [modelID]: _, ...others } = modelsOf(record)
    return { ...record, models: left.length > 0 ? { ...others, [modelID]: Object.fromEntries(left) } : others }
  })
}

function hotkeyIn(model: UnknownRecord, id: string): UnknownRecord | undefined {
  return hotkeysOf(model).find(hotkey => hotkey.HotkeyID === id)
}

/** In one text, so that they can be compared; null without a hotkey. */
function keysOf(hotkey: UnknownRecord | undefined): string | null {
  if (!hotkey) return null
  const { Trigger1, Trigger2, Trigger3 } = isRecord(hotkey.Triggers) ? hotkey.Triggers : {}
  return [Trigger1, Trigger2, Trigger3].map(textOf).join(' + ')
}

/** Whether this version saves a model's file when it unloads the model, over what we wrote. Learnt by looking. */
export async function savesOnUnload(version: string): Promise<boolean> {
  return versionsOf(await readRecord()).includes(version)
}

export async function rememberSavesOnUnload(version: string): Promise<void> {
  await changeRecord(record => ({ ...record, savesOnUnload: [...new Set([...versionsOf(record), version])] }))
}

/** The model that we are taking off the stage to write its file, should this process not live to bring it back. */
export async function rememberOffStage(modelID: string): Promise<void> {
  await changeRecord(record => ({ ...record, offStage: { modelID, at: Date.now() } }))
}

export async function forgetOffStage(): Promise<void> {
  await changeRecord(record => ({ ...record, offStage: undefined }))
}

/** Null also when it is so long ago that the user has seen to it. */
export async function modelOffStage(): Promise<string | null> {
  const { offStage } = await readRecord()
  const isRecent = isRecord(offStage) && Date.now() - Number(offStage.at) < 120_000
  return isRecent ? textOf(offStage.modelID) : null
}

function changeRecord(change: (record: UnknownRecord) => UnknownRecord): Promise<void> {
  return changeStateFile(storedIn, stored => change(isRecord(stored) ? stored : {}))
}

async function readRecord(): Promise<UnknownRecord> {
  const record = await readStateFile(storedIn)
  return isRecord(record) ? record : {}
}

function modelsOf(record: UnknownRecord): UnknownRecord {
  return isRecord(record.models) ? record.models : {}
}

function writesOf(record: UnknownRecord, modelID: string): Record<string, UnknownRecord> {
  const writes = modelsOf(record)[modelID]
  return isRecord(writes) ? Object.fromEntries(Object.entries(writes).filter(hasRecord)) : {}
}

function hasRecord(entry: [string, unknown]): entry is [string, UnknownRecord] {
  return isRecord(entry[1])
}

function versionsOf(record: UnknownRecord): readonly unknown[] {
  return Array.isArray(record.savesOnUnload) ? record.savesOnUnload : []
}

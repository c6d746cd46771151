import { isRecord, textOf, type UnknownRecord, valuesIn } from '../../shared/records.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'
import { hotkeysOf, type ModelPlan } from './hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from './hotkey-triggers.ts'

/**
 * Changes to a model's file that VTube Studio has not loaded yet. They are recorded, because VTube Studio can save over
 * the file, and its API shows neither the keys nor the overlay values of hotkeys.
 */
export interface PendingWrites {
  /** Keys that the user has chosen. They may have to be written again. */
  readonly triggers: ReadonlyMap<string, KeyTriggers>
  /** Hotkeys that VTube Studio lists, but still with their old content. */
  readonly changed: ReadonlySet<string>
}

export const noPendingWrites: PendingWrites = { triggers: new Map(), changed: new Set() }

const storedIn = 'model_file_writes.json'

export interface LoadedModel {
  readonly modelID: string
  /** Milliseconds since VTube Studio loaded the model; infinite when it isn't loaded. */
  readonly timeSinceModelLoaded: number
}

/** Returns the changes that VTube Studio has not loaded yet. `file` is the current content of the model's file. */
export async function pendingWrites(model: LoadedModel, file: UnknownRecord): Promise<PendingWrites> {
  const { modelID, timeSinceModelLoaded } = model
  const loadedAt = Date.now() - timeSinceModelLoaded
  const writes = writesOf(await readRecord(), modelID)
  const settled = Object.keys(writes).filter(id => !isPending(writes[id] ?? {}, hotkeyIn(file, id), loadedAt))
  // Forget them now: if the user later returns to the old keys, that must not look like a lost change
  if (settled.length > 0) await forgetWrites(modelID, writes, settled)
  const waiting = Object.entries(writes).filter(([id]) => !settled.includes(id))
  const triggers = waiting.map(([id, write]) => [id, checkedTriggers(write.triggers)] as const)
  return {
    triggers: new Map(triggers.filter((entry): entry is [string, KeyTriggers] => entry[1] !== null)),
    changed: new Set(waiting.filter(([, write]) => write.triggers === undefined).map(([id]) => id)),
  }
}

/**
 * True while VTube Studio has not loaded a change. New keys wait until the model has been loaded while they were in the
 * file. If the file has the old keys again, VTube Studio has saved over it. Any other keys are a newer choice of the
 * user.
 */
function isPending(write: UnknownRecord, hotkey: UnknownRecord | undefined, loadedAt: number): boolean {
  const isLoaded = loadedAt > Number(write.at)
  if (write.triggers === undefined) return !isLoaded
  const keys = keysOf(hotkey)
  if (!hotkey || keys === null) return false
  if (keys === keysOf({ Triggers: write.triggers })) return !isLoaded
  return Array.isArray(write.before) && write.before.includes(keys)
}

/** Returns the ids of models with keys that VTube Studio has not loaded yet. */
export async function modelsWithPendingKeys(): Promise<readonly string[]> {
  const record = await readRecord()
  return Object.keys(modelsOf(record)).filter(modelID =>
    Object.values(writesOf(record, modelID)).some(write => write.triggers !== undefined),
  )
}

/** Records a change to a model's file. `before` is the content that it was made from. */
export async function rememberWrites(modelID: string, before: UnknownRecord, plan: ModelPlan): Promise<void> {
  const hidden = plan.changes.filter(change => change.kind === 'triggers' || change.action === 'changed')
  if (hidden.length === 0) return
  const at = Date.now()
  await changeRecord(record => {
    const writes = { ...writesOf(record, modelID) }
    for (const { kind, hotkeyID } of hidden) {
      const earlier = writes[hotkeyID]
      const triggers = kind === 'triggers' ? hotkeyIn(plan.model, hotkeyID)?.Triggers : earlier?.triggers
      // VTube Studio may still have any of the keys that were in the file since its last load
      const known = Array.isArray(earlier?.before) ? earlier.before : []
      const old = [...new Set([...known, keysOf(hotkeyIn(before, hotkeyID))])]
      // The user has returned to the keys that VTube Studio still has
      if (triggers !== undefined && old[0] === keysOf({ Triggers: triggers })) delete writes[hotkeyID]
      else writes[hotkeyID] = triggers === undefined ? { at } : { at, triggers, before: old }
    }
    return { ...record, models: { ...modelsOf(record), [modelID]: writes } }
  })
}

/** Forgets a model's recorded changes, such as when its file is reset to an earlier state. */
export async function forgetWritesOf(modelID: string): Promise<void> {
  const writes = writesOf(await readRecord(), modelID)
  if (Object.keys(writes).length > 0) await forgetWrites(modelID, writes, Object.keys(writes))
}

/** Forgets recorded changes, except those that were made again after `seen` was read. */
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

/** Returns the three keys as one text for comparison; null without a hotkey. */
function keysOf(hotkey: UnknownRecord | undefined): string | null {
  if (!hotkey) return null
  const { Trigger1, Trigger2, Trigger3 } = isRecord(hotkey.Triggers) ? hotkey.Triggers : {}
  return [Trigger1, Trigger2, Trigger3].map(textOf).join(' + ')
}

/** True when this version of VTube Studio was seen to save a model's file on unloading, which overwrites changes. */
export async function savesOnUnload(version: string): Promise<boolean> {
  return versionsOf(await readRecord()).includes(version)
}

export async function rememberSavesOnUnload(version: string): Promise<void> {
  await changeRecord(record => ({ ...record, savesOnUnload: [...new Set([...versionsOf(record), version])] }))
}

/** Records the model that is about to be unloaded, so that the next process can load it again if this one is ended. */
export async function rememberOffStage(modelID: string): Promise<void> {
  await changeRecord(record => ({ ...record, offStage: { modelID, at: Date.now() } }))
}

export async function forgetOffStage(): Promise<void> {
  await changeRecord(record => ({ ...record, offStage: undefined }))
}

/**
 * Returns the model that an ended process has unloaded. Null after two minutes: the user has surely loaded one since.
 */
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
  return valuesIn(record.savesOnUnload)
}

import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'
import { hotkeysOf, type ModelPlan } from './hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from './hotkey-triggers.ts'

/**
 * VTube Studio shows neither the keys nor the overlay values of its hotkeys. So we remember what we wrote to a model's
 * file and when: it waits until the model has been loaded later than that.
 */
export interface WaitingWrites {
  readonly triggers: ReadonlyMap<string, KeyTriggers>
  /** Hotkeys that VTube Studio has, but still with their old content. */
  readonly changed: ReadonlySet<string>
}

const storedIn = 'model_file_writes.json'

export async function waitingWrites(modelID: string, loadedAt: number): Promise<WaitingWrites> {
  const writes = Object.entries(writesOf(await readRecord(), modelID)).filter(
    ([, write]) => Number(write.at) > loadedAt,
  )
  const triggers = writes.map(([id, write]) => [id, checkedTriggers(write.triggers)] as const)
  return {
    triggers: new Map(triggers.filter((entry): entry is [string, KeyTriggers] => entry[1] !== null)),
    changed: new Set(writes.filter(([, write]) => write.triggers === undefined).map(([id]) => id)),
  }
}

export async function rememberWrites(modelID: string, plan: ModelPlan): Promise<void> {
  const hidden = plan.changes.filter(change => change.kind === 'triggers' || change.action === 'changed')
  if (hidden.length === 0) return
  const hotkeys = new Map(hotkeysOf(plan.model).map(hotkey => [textOf(hotkey.HotkeyID), hotkey]))
  const at = Date.now()
  const written = hidden.map(({ kind, hotkeyID }) => [
    hotkeyID,
    kind === 'triggers' ? { at, triggers: hotkeys.get(hotkeyID)?.Triggers } : { at },
  ])
  await changeRecord(record => {
    const writes = { ...writesOf(record, modelID), ...Object.fromEntries(written) }
    return { ...record, models: { ...modelsOf(record), [modelID]: writes } }
  })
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

async function changeRecord(change: (record: UnknownRecord) => UnknownRecord): Promise<void> {
  await oneWriter.run(async () => writeStateFile(storedIn, change(await readRecord())))
}
const oneWriter = new ExclusiveGate()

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

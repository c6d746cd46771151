import { isRecord, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { ModelStyleGroupEntry, StyleColor } from '../../../../bridge/control-panel.ts'
import { standardGroupOf } from './style-tables.ts'

/** The user's own colours, as stored in the control panel's record. */
export interface ModelStyleState {
  readonly schema: 'cp_model_styles_v1'
  /** Increases with each change that is sent, so that the live bridge can ignore older ones. */
  revision: number
  /** The keys are model ids. The values come from a file and have to be checked. */
  readonly models: UnknownRecord
}

export interface PersonalStyleSnapshot {
  readonly revision: number
  readonly groups: readonly ModelStyleGroupEntry[]
}

export function cpNormalizeModelStyleState(raw: unknown): ModelStyleState {
  const { revision, models }: UnknownRecord = isRecord(raw) ? raw : {}
  return {
    schema: 'cp_model_styles_v1',
    revision: Math.max(0, Math.trunc(Number(revision)) || 0),
    models: isRecord(models) ? models : {},
  }
}

/**
 * Returns the colours of all models, so that the live bridge can colour any model that is loaded. Keep the order of the
 * members: equal colours must give equal JSON text.
 */
export function cpBuildModelStyleSnapshot(rawState: unknown): PersonalStyleSnapshot {
  const { revision, models } = cpNormalizeModelStyleState(rawState)
  const byID = Object.entries(models).sort(([one], [other]) => one.localeCompare(other))
  const groups = byID.flatMap(([modelID, model]) => entriesOf(modelID, model))
  return { revision, groups: groups.sort((one, other) => one.priority - other.priority || byKey(one, other)) }
}

function entriesOf(modelID: string, model: unknown): ModelStyleGroupEntry[] {
  if (!modelID || !isRecord(model) || !isRecord(model.groups)) return []
  const entries = Object.entries(model.groups).flatMap(([key, setting]) => entryOf(modelID, key, setting) ?? [])
  const custom = entries.filter(({ selector }) => selector.kind === 'custom')
  return [
    ...entries.filter(({ selector }) => selector.kind === 'standard'),
    ...custom
      .sort((one, other) => one.updatedAt - other.updatedAt || byKey(one, other))
      .map((entry, rank) => ({ ...entry, priority: entry.priority + rank })),
  ]
}

function entryOf(modelID: string, key: string, setting: unknown): ModelStyleGroupEntry | null {
  if (!isRecord(setting) || setting.enabled !== true) return null
  const standardKey = (textOf(setting.standardKey) || (/^standard:(.*)/.exec(key)?.[1] ?? '')).trim()
  const standard = standardGroupOf(standardKey)
  const groupID = textOf(setting.groupID).trim()
  if (!standard && !groupID) return null
  const groupName = textOf(setting.groupName).trim()
  const { updatedAt } = setting
  return {
    stateKey: standard ? `${modelID}:standard:${standardKey}` : `${modelID}:custom:${groupID}`,
    selector: standard
      ? { kind: 'standard', standardKey, groupName: standard.name, modelID }
      : { kind: 'custom', groupID, groupName, modelID },
    priority: standard?.priority ?? 1000,
    color: cpModelStyleHexToColor(setting.color),
    colorPolicy: 'override',
    sceneLightingMix: setting.excludeSceneLighting === true ? 1 : 0,
    updatedAt: typeof updatedAt === 'number' && updatedAt >= 0 ? updatedAt : 0,
    layer: 'personal',
  }
}

function byKey(one: ModelStyleGroupEntry, other: ModelStyleGroupEntry): number {
  return one.stateKey.localeCompare(other.stateKey)
}

/** Returns white, which changes nothing, if the value is no colour. */
export function hexColorOf(value: unknown): string {
  const color = String(value ?? '')
    .trim()
    .toLowerCase()
  return /^#[0-9a-f]{6}$/.test(color) ? color : '#ffffff'
}

export function cpModelStyleHexToColor(value: unknown): StyleColor {
  const color = hexColorOf(value)
  const part = (start: number) => Number.parseInt(color.slice(start, start + 2), 16)
  return { r: part(1), g: part(3), b: part(5), a: 255 }
}

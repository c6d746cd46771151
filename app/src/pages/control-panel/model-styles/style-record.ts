import { isRecord, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { StyleCatalogGroup } from '../../../../bridge/control-panel.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import {
  cpBuildModelStyleSnapshot,
  cpNormalizeModelStyleState,
  hexColorOf,
  type ModelStyleState,
  type PersonalStyleSnapshot,
} from './style-snapshot.ts'
import { standardGroupOf } from './style-tables.ts'

export const CP_MODEL_STYLE_STATE_KEY = 'modelStylesV1'

/** The user's settings for one group of art meshes. */
export interface ModelStyleGroupSetting {
  readonly enabled: boolean
  /** White keeps the model's own colour. */
  readonly color: string
  /** Whether workflows contain this colour (`override`) or keep the colour of the user who plays them (`inherit`). */
  readonly workflowColorPolicy: 'inherit' | 'override'
  readonly excludeSceneLighting: boolean
  readonly groupID: string
  readonly groupName: string
  readonly standardKey: string
  /** Milliseconds since 1970. If two groups share art meshes, the one that was changed last wins. */
  readonly updatedAt: number
}

/** The settings that the user can change on a card. */
export type StyleLook = Pick<
  ModelStyleGroupSetting,
  'enabled' | 'color' | 'workflowColorPolicy' | 'excludeSceneLighting'
>
export type StyleChoice = Partial<StyleLook>

export const unchanged: StyleLook = {
  enabled: false,
  color: '#ffffff',
  workflowColorPolicy: 'inherit',
  excludeSceneLighting: false,
}

/** Returns the group's standard key. Empty if it has none, or if another group has the same name. */
export function standardKeyOf({ standardKey, duplicateName }: StyleCatalogGroup): string {
  return !duplicateName && standardGroupOf(standardKey) ? standardKey : ''
}

/** Returns a key that is unique within the model. */
export function groupKeyOf(group: StyleCatalogGroup): string {
  const standardKey = standardKeyOf(group)
  return standardKey ? `standard:${standardKey}` : `custom:${group.groupID}`
}

/** The user's colours for all models that have been loaded. */
export class StyleRecord {
  #lastEdit = 0
  readonly state: ModelStyleState = cpNormalizeModelStyleState(
    structuredClone(cpStateStore.getUi(CP_MODEL_STYLE_STATE_KEY)),
  )

  save(): void {
    cpStateStore.setUi(CP_MODEL_STYLE_STATE_KEY, this.state)
  }

  raiseRevision(): void {
    this.state.revision = Math.min(this.state.revision + 1, 2 ** 31 - 1)
  }

  snapshot(): PersonalStyleSnapshot {
    return cpBuildModelStyleSnapshot(this.state)
  }

  /** Empty if the model has no entry. */
  nameOf(modelID: string): string {
    const model = this.state.models[modelID]
    return isRecord(model) ? textOf(model.modelName) : ''
  }

  /** Adds entries for a model and its groups if they are missing. */
  addModel(modelID: string, modelName: string, groups: readonly StyleCatalogGroup[]): void {
    const { models } = this.state
    const known = models[modelID]
    models[modelID] = { modelName: modelName || this.nameOf(modelID), groups: isRecord(known) ? known.groups : {} }
    for (const group of groups) {
      if (!this.settingOf(modelID, groupKeyOf(group))) this.#set(modelID, newSetting(group))
    }
  }

  settingOf(modelID: string, groupKey: string): ModelStyleGroupSetting | null {
    const groups = this.#groupsOf(modelID)
    const setting = Object.hasOwn(groups, groupKey) ? groups[groupKey] : null
    return isRecord(setting) ? checked(setting) : null
  }

  choose(modelID: string, group: StyleCatalogGroup, choice: StyleChoice): void {
    const before = this.settingOf(modelID, groupKeyOf(group))
    this.#lastEdit = Math.max(Date.now(), (before?.updatedAt ?? 0) + 1, this.#lastEdit + 1)
    this.#set(modelID, { ...newSetting(group), ...choiceOf(before), ...choice, updatedAt: this.#lastEdit })
  }

  /**
   * Changes several groups in the order of their last change, so that the same group stays on top of each art mesh.
   * Groups without a colour come first and cover none.
   */
  chooseAll(modelID: string, groups: readonly StyleCatalogGroup[], choice: StyleChoice): void {
    const lastChangeOf = (group: StyleCatalogGroup) => {
      const { enabled, color, updatedAt } = this.settingOf(modelID, groupKeyOf(group)) ?? newSetting(group)
      return enabled || color !== unchanged.color ? updatedAt : 0
    }
    for (const group of groups.toSorted((one, other) => lastChangeOf(one) - lastChangeOf(other))) {
      this.choose(modelID, group, choice)
    }
  }

  #set(modelID: string, setting: ModelStyleGroupSetting): void {
    const { standardKey, groupID } = setting
    if (standardKey || groupID) {
      this.#groupsOf(modelID)[standardKey ? `standard:${standardKey}` : `custom:${groupID}`] = setting
    }
  }

  #groupsOf(modelID: string): UnknownRecord {
    const model = this.state.models[modelID]
    if (!isRecord(model)) return {}
    if (!isRecord(model.groups)) model.groups = {}
    return model.groups as UnknownRecord
  }
}

function newSetting(group: StyleCatalogGroup): ModelStyleGroupSetting {
  const { groupID, groupName } = group
  return { ...unchanged, groupID, groupName, standardKey: standardKeyOf(group), updatedAt: 0 }
}

function choiceOf(setting: ModelStyleGroupSetting | null): StyleChoice {
  if (!setting) return {}
  const { enabled, color, workflowColorPolicy, excludeSceneLighting } = setting
  return { enabled, color, workflowColorPolicy, excludeSceneLighting }
}

function checked(setting: UnknownRecord): ModelStyleGroupSetting {
  const { updatedAt } = setting
  return {
    enabled: setting.enabled === true,
    color: hexColorOf(setting.color),
    workflowColorPolicy: setting.workflowColorPolicy === 'inherit' ? 'inherit' : 'override',
    excludeSceneLighting: setting.excludeSceneLighting === true,
    groupID: textOf(setting.groupID),
    groupName: textOf(setting.groupName),
    standardKey: textOf(setting.standardKey),
    updatedAt: typeof updatedAt === 'number' && updatedAt >= 0 ? updatedAt : 0,
  }
}

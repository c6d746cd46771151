import { isRecord, recordOf, type UnknownRecord } from '../../../shared/records.ts'
import { panelStateKey } from '../../../shared/stored-keys.ts'

export const CP_STATE_KEY = panelStateKey

/** What the control panel stores between runs. Each member has one owner, and only the owner knows its content. */
export interface ControlPanelState extends UnknownRecord {
  schema: string
  /** Records of the tabs, by tab id. */
  tabs: Record<string, TabUserRecord>
  /** Card folders, by name of the folder store, such as `items`. */
  folders: UnknownRecord
  cameras: CamerasState
  workflows: WorkflowsState
  engine: unknown
  /** Settings of the control panel's views, by key. */
  ui: UnknownRecord
}

export interface TabUserRecord {
  /** What the user has attached to the cards, by card id. */
  items: Record<string, ItemMeta>
  folders: UnknownRecord[]
  /** Card ids in the user's order. Some cards may no longer exist. */
  sortOrder: string[]
}

/** What the user has attached to one card, such as a name of their own. */
export interface ItemMeta extends UnknownRecord {
  alias?: string
  favorite?: boolean
}

export interface CamerasState extends UnknownRecord {
  cameras: unknown[]
  globalBodyType: unknown
}

export interface WorkflowsState extends UnknownRecord {
  scripts: unknown[]
  activeScriptId: string | null
  order: unknown[]
  folders: unknown[]
}

export function blankState(): ControlPanelState {
  return {
    schema: CP_STATE_KEY,
    tabs: {},
    folders: {},
    cameras: blankCameras(),
    workflows: blankWorkflows(),
    engine: null,
    ui: {},
  }
}

export function blankCameras(): CamerasState {
  return { cameras: [], globalBodyType: null }
}

export function blankWorkflows(): WorkflowsState {
  return { scripts: [], activeScriptId: null, order: [], folders: [] }
}

/**
 * Returns a new record with all members. Unknown members stay, and a member of a wrong type is replaced by its default.
 */
export function normalizedState(value: unknown): ControlPanelState {
  const blank = blankState()
  const given = isRecord(value) ? (value as Partial<ControlPanelState>) : {}
  return {
    ...blank,
    ...given,
    schema: CP_STATE_KEY,
    tabs: isRecord(given.tabs) ? given.tabs : blank.tabs,
    folders: isRecord(given.folders) ? given.folders : blank.folders,
    cameras: isRecord(given.cameras) ? given.cameras : blank.cameras,
    workflows: isRecord(given.workflows) ? given.workflows : blank.workflows,
    engine: given.engine ?? null,
    ui: isRecord(given.ui) ? given.ui : blank.ui,
  }
}

/**
 * Reads a stored record, which may have been edited by hand or by another program. Ids become strings, since cards and
 * folders are looked up by strings.
 */
export function readState(stored: UnknownRecord): ControlPanelState {
  const state = normalizedState(stored)
  for (const tab of Object.values(state.tabs)) if (tab?.sortOrder) tab.sortOrder = textsOf(tab.sortOrder)
  for (const store of Object.values(state.folders)) {
    // the tab for expressions has separate folders for each model
    for (const bucket of [store, ...Object.values(recordOf(recordOf(store).models))]) useTextIds(recordOf(bucket))
  }
  return state
}

function useTextIds(bucket: UnknownRecord): void {
  const { folders, memberships } = bucket
  if (Array.isArray(folders))
    bucket.folders = folders.filter(isRecord).map(folder => ({ ...folder, id: `${folder.id}` }))
  if (!isRecord(memberships)) return
  for (const [id, cards] of Object.entries(memberships)) memberships[id] = textsOf(cards)
}

function textsOf(list: unknown): string[] {
  return Array.isArray(list) ? list.map(String) : []
}

/** Returns the tab's record, and adds whatever it lacks. */
export function tabOf(state: ControlPanelState, tabId: string): TabUserRecord {
  const tab: Partial<TabUserRecord> = state.tabs[tabId] ?? {}
  if (!isRecord(tab.items)) tab.items = {}
  if (!Array.isArray(tab.folders)) tab.folders = []
  if (!Array.isArray(tab.sortOrder)) tab.sortOrder = []
  state.tabs[tabId] = tab as TabUserRecord
  return state.tabs[tabId]
}

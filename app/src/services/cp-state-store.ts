import type { UnknownRecord } from '../../../shared/records.ts'
import {
  blankCameras,
  blankState,
  blankWorkflows,
  type CamerasState,
  type ControlPanelState,
  CP_STATE_KEY,
  normalizedState,
  type TabUserRecord,
  tabOf,
  type WorkflowsState,
} from './cp-state.ts'
import { adoptEarlierState } from './earlier-cp-state.ts'
import { StoredRecord } from './stored-record.ts'

export { CP_STATE_KEY }

/**
 * Keeps the control panel's record. The accessors give its live members; a change counts from the setter on, which has
 * stored it when it returns.
 */
export class CPStateStore {
  readonly storageKey: string
  /** Replaced by every write, so members are fetched anew instead of being kept. */
  state: ControlPanelState
  readonly #stored: StoredRecord

  constructor(storageKey = CP_STATE_KEY) {
    this.storageKey = storageKey
    this.#stored = new StoredRecord({
      key: storageKey,
      blank: blankState,
      isUsable: value => value.schema === CP_STATE_KEY,
      messages: {
        loadFailed: '[CPStateStore] load failed',
        saveFailed: '[CPStateStore] save failed',
        sharedReadFailed: '[CPStateStore] shared read failed',
        sharedWriteFailed: '[CPStateStore] shared write failed',
      },
    })
    const loaded = this.#stored.load()
    if (loaded && !this.#stored.hasLocalCopy()) this.#stored.writeLocally(loaded)
    this.state = normalizedState(loaded)
    this.#adoptEarlierState()
  }

  getTab(tabId: string): TabUserRecord {
    return tabOf(this.state, tabId)
  }

  saveTabs(): void {
    this.savePatch({ tabs: copyOf(this.state.tabs) })
  }

  getFolderState(key: string, makeBlank: () => UnknownRecord = () => ({})): UnknownRecord {
    this.state.folders[key] ||= makeBlank()
    return this.state.folders[key] as UnknownRecord
  }

  setFolderState(key: string, folderState: unknown): void {
    this.#writeEntry('folders', key, folderState)
  }

  getCamerasState(): CamerasState {
    this.state.cameras ??= blankCameras()
    this.state.cameras.cameras ??= []
    return this.state.cameras
  }

  setCamerasState(cameras: CamerasState | null): void {
    this.state.cameras = cameras || blankCameras()
    this.savePatch({ cameras: copyOf(this.state.cameras) })
  }

  getWorkflowState(): WorkflowsState {
    this.state.workflows ??= blankWorkflows()
    this.state.workflows.scripts ??= []
    this.state.workflows.order ??= []
    this.state.workflows.folders ??= []
    return this.state.workflows
  }

  setWorkflowState(workflows: WorkflowsState | null): void {
    this.state.workflows = workflows || blankWorkflows()
    this.savePatch({ workflows: copyOf(this.state.workflows) })
  }

  /** A stored null or false counts as a value. */
  getUi(key: string, fallback: unknown = null): unknown {
    return Object.hasOwn(this.state.ui, key) ? this.state.ui[key] : fallback
  }

  setUi(key: string, value: unknown): void {
    this.#writeEntry('ui', key, value)
  }

  /** Writes the given members; the others stay as they were last stored. */
  savePatch(patch: Partial<ControlPanelState>): void {
    const latest = this.#latest()
    this.#write({
      ...latest,
      ...patch,
      tabs: patch.tabs || latest.tabs,
      folders: patch.folders || latest.folders,
      ui: patch.ui || latest.ui,
    })
  }

  /** Writes the whole record as it stands. */
  save(): void {
    this.#write(this.state)
  }

  #writeEntry(member: 'folders' | 'ui', key: string, value: unknown): void {
    this.state[member][key] = value
    const latest = this.#latest()
    this.#write({ ...latest, [member]: { ...latest[member], [key]: copyOf(value) } })
  }

  #latest(): ControlPanelState {
    return normalizedState(this.#stored.latest(this.state))
  }

  #write(state: ControlPanelState): boolean {
    const { record, stored } = this.#stored.write(normalizedState(state))
    this.state = normalizedState(record)
    return stored
  }

  /** The earlier keys go only when what they held is stored. */
  #adoptEarlierState(): void {
    const { adopted, keys } = adoptEarlierState(this.state)
    if (adopted && !this.#write(this.state)) return
    for (const key of keys) localStorage.removeItem(key)
  }
}

function copyOf<Value>(value: Value): Value {
  try {
    return JSON.parse(JSON.stringify(value))
  } catch {
    return value
  }
}

export const cpStateStore = new CPStateStore()

Object.assign(globalThis, { CPStateStore, CP_STATE_KEY, cpStateStore })

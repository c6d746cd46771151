import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import {
  blankCameras,
  blankState,
  blankWorkflows,
  type CamerasState,
  type ControlPanelState,
  CP_STATE_KEY,
  normalizedState,
  readState,
  type TabUserRecord,
  tabOf,
  type WorkflowsState,
} from './cp-state.ts'
import { adoptEarlierState } from './earlier-cp-state.ts'
import { plainCopy, StoredRecord } from './stored-record.ts'

export { CP_STATE_KEY }

/**
 * Keeps the control panel's record. The accessors give its live members; a change counts from the setter on. Setters may
 * be called at every step of a slider: what is sent is only what differs.
 */
export class CPStateStore {
  readonly storageKey: string
  readonly #stored: StoredRecord<ControlPanelState>
  #waiting: Map<string, () => void> | null = null

  constructor(storageKey = CP_STATE_KEY) {
    this.storageKey = storageKey
    // Before the record's own last words
    globalThis.addEventListener?.('beforeunload', () => this.#storeWaiting())
    this.#stored = new StoredRecord({
      key: storageKey,
      blank: blankState,
      complete: stored => (stored.schema === CP_STATE_KEY ? readState(stored) : null),
      messages: {
        loadFailed: '[CPStateStore] load failed',
        saveFailed: '[CPStateStore] save failed',
      },
    })
    void this.#adoptEarlierState()
  }

  get state(): ControlPanelState {
    return this.#stored.content
  }

  getTab(tabId: string): TabUserRecord {
    return tabOf(this.state, tabId)
  }

  saveTabs(): void {
    this.#store('tabs', () => void this.#stored.save('tabs'))
  }

  getFolderState(key: string, makeBlank: () => UnknownRecord = () => ({})): UnknownRecord {
    const { folders } = this.state
    if (!isRecord(folders[key])) folders[key] = makeBlank()
    return folders[key] as UnknownRecord
  }

  setFolderState(key: string, folderState: unknown): void {
    this.#store(`folders ${key}`, () => {
      this.state.folders[key] = copyOf(folderState)
      void this.#stored.save('folders')
    })
  }

  getCamerasState(): CamerasState {
    this.state.cameras ??= blankCameras()
    this.state.cameras.cameras ??= []
    return this.state.cameras
  }

  setCamerasState(cameras: CamerasState | null): void {
    this.#store('cameras', () => this.savePatch({ cameras: cameras || blankCameras() }))
  }

  getWorkflowState(): WorkflowsState {
    this.state.workflows ??= blankWorkflows()
    this.state.workflows.scripts ??= []
    this.state.workflows.order ??= []
    this.state.workflows.folders ??= []
    return this.state.workflows
  }

  /** Megabytes: the record has the owner's own object and no copy of it. */
  setWorkflowState(workflows: WorkflowsState | null): void {
    this.#store('workflows', () => this.savePatch({ workflows: workflows || blankWorkflows() }))
  }

  /** A stored null or false counts as a value. */
  getUi(key: string, fallback: unknown = null): unknown {
    return Object.hasOwn(this.state.ui, key) ? this.state.ui[key] : fallback
  }

  setUi(key: string, value: unknown): void {
    this.state.ui[key] = copyOf(value)
    void this.#stored.save('ui')
  }

  /** Stores the given members; the others stay as they were last stored. */
  savePatch(patch: Partial<ControlPanelState>): void {
    const { tabs, folders, ui } = this.state
    const given = { ...patch, tabs: patch.tabs || tabs, folders: patch.folders || folders, ui: patch.ui || ui }
    Object.assign(this.state, normalizedState({ ...this.state, ...given }))
    void this.#stored.save(...Object.keys(patch))
  }

  /** For work that hands in the same again and again, a little longer each time: only the last is stored, when it ends. */
  async together<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#waiting ??= new Map()
    try {
      return await work()
    } finally {
      this.#storeWaiting()
    }
  }

  #storeWaiting(): void {
    const waiting = this.#waiting
    this.#waiting = null
    for (const store of waiting?.values() ?? []) store()
  }

  #store(name: string, store: () => void): void {
    if (this.#waiting) this.#waiting.set(name, store)
    else store()
  }

  /** Stores the whole record as it stands. True when it is on disk. */
  save(): Promise<boolean> {
    return this.#stored.save()
  }

  /** The earlier keys go only when what they held is stored. */
  async #adoptEarlierState(): Promise<void> {
    const { adopted, keys } = adoptEarlierState(this.state, this.#stored.isNew)
    if (adopted && !(await this.save())) return
    for (const key of keys) localStorage.removeItem(key)
  }
}

/** What cannot be stored stays as it is. */
function copyOf<Value>(value: Value): Value {
  try {
    return plainCopy(value)
  } catch {
    return value
  }
}

export const cpStateStore = new CPStateStore()

Object.assign(globalThis, { CPStateStore, CP_STATE_KEY, cpStateStore })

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
 * Keeps the control panel's record. Getters return its live members; call the setter to save a change. Setters may be
 * called at every step of a slider, since only differences are sent.
 */
export class CPStateStore {
  readonly storageKey: string
  readonly #stored: StoredRecord<ControlPanelState>
  #delayedStores: Map<string, () => void> | null = null

  constructor(storageKey = CP_STATE_KEY) {
    this.storageKey = storageKey
    // Registered before the record's own listener, so that the record's last save includes the delayed changes
    globalThis.addEventListener?.('beforeunload', () => this.#runDelayedStores())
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

  /** Keeps the workflows' object itself, not a copy, since it can have megabytes. */
  setWorkflowState(workflows: WorkflowsState | null): void {
    this.#store('workflows', () => this.savePatch({ workflows: workflows || blankWorkflows() }))
  }

  /** A stored null or false counts as a value, so `fallback` isn't used. */
  getUi(key: string, fallback: unknown = null): unknown {
    return Object.hasOwn(this.state.ui, key) ? this.state.ui[key] : fallback
  }

  setUi(key: string, value: unknown): void {
    this.state.ui[key] = copyOf(value)
    void this.#stored.save('ui')
  }

  /** Stores the given members. The others stay as they were last stored. */
  savePatch(patch: Partial<ControlPanelState>): void {
    const { tabs, folders, ui } = this.state
    const given = { ...patch, tabs: patch.tabs || tabs, folders: patch.folders || folders, ui: patch.ui || ui }
    Object.assign(this.state, normalizedState({ ...this.state, ...given }))
    void this.#stored.save(...Object.keys(patch))
  }

  /** Delays saving until `work` ends. Use it when many setter calls would store a growing record again and again. */
  async together<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#delayedStores ??= new Map()
    try {
      return await work()
    } finally {
      this.#runDelayedStores()
    }
  }

  #runDelayedStores(): void {
    const delayed = this.#delayedStores
    this.#delayedStores = null
    for (const store of delayed?.values() ?? []) store()
  }

  #store(name: string, store: () => void): void {
    if (this.#delayedStores) this.#delayedStores.set(name, store)
    else store()
  }

  /** Stores the whole record. True when it is on disk. */
  save(): Promise<boolean> {
    return this.#stored.save()
  }

  /**
   * Moves data from the keys of earlier versions into the record. These keys are deleted only after the record is
   * stored.
   */
  async #adoptEarlierState(): Promise<void> {
    const { adopted, keys } = adoptEarlierState(this.state, this.#stored.isNew)
    if (adopted && !(await this.save())) return
    for (const key of keys) localStorage.removeItem(key)
  }
}

/** Copies a value that can be written as JSON. Returns any other value itself. */
function copyOf<Value>(value: Value): Value {
  try {
    return plainCopy(value)
  } catch {
    return value
  }
}

export const cpStateStore = new CPStateStore()

Object.assign(globalThis, { CPStateStore, CP_STATE_KEY, cpStateStore })

/*
 * Holds the user's workflow library in memory and writes it to the control panel's state store
 * when a method changes it. The library is read, normalized and repaired once, when the store is
 * constructed. The root order is a list of keys made from a kind and an id, while a folder lists
 * plain script ids. A move takes the script out of both, inserts it in one place, repairs the
 * layout and then saves. Lookups return the live objects of the state, not copies.
 */
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { blankWorkflows } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { wfNow } from './ids.ts'
import {
  type ExportedLayout,
  inListOrder,
  insertedAt,
  layoutOf,
  parsedRootKey,
  repairLayout,
  rootKey,
} from './list-layout.ts'
import {
  defaultFolderName,
  nameOr,
  normalizedAudio,
  normalizedAudios,
  normalizedFolder,
  normalizedScript,
  normalizedScripts,
  normalizedStep,
  normalizedSteps,
  WORKFLOW_DEFAULT_NAME,
} from './normalize.ts'
import { presentText } from './values.ts'
import type { WorkflowFolder, WorkflowLibrary, WorkflowScript } from './workflow-records.ts'

export const WORKFLOW_STORE_KEY = 'workflows'

/**
 * One row of the root list, with its key already resolved to live objects. A folder carries its
 * workflows in the order of its `scriptIds`.
 */
export type RootEntry =
  | {
      readonly type: 'folder'
      readonly id: string
      readonly folder: WorkflowFolder
      readonly scripts: readonly WorkflowScript[]
    }
  | { readonly type: 'script'; readonly id: string; readonly script: WorkflowScript }

/** Stores the user's workflows and their order. Every change is saved at once. */
export class WorkflowScriptStore {
  readonly key = WORKFLOW_STORE_KEY
  /**
   * Methods replace arrays such as `scripts` and `order` with new ones, so read them from here
   * each time and don't keep a reference to an array.
   */
  readonly state: WorkflowLibrary = loadedLibrary()

  listScripts(): WorkflowScript[] {
    return inListOrder(this.state)
  }

  getScript(id: string | null): WorkflowScript | null {
    return this.state.scripts.find(script => script.id === id) ?? null
  }

  getActiveScriptId(): string | null {
    // An empty string also counts as no active workflow, which `??` would let through.
    return this.state.activeScriptId || null
  }

  /**
   * The id isn't compared with the list, so `getScript` can return null for the active id.
   */
  setActiveScriptId(id: string | null): void {
    this.state.activeScriptId = id
    this._save()
  }

  createScript(name: string = WORKFLOW_DEFAULT_NAME): WorkflowScript {
    const script = normalizedScript({ name })
    this.state.scripts.push(script)
    this.state.order.push(rootKey('script', script.id))
    // This call also saves, so the workflow and its key must be in the state before it.
    this.setActiveScriptId(script.id)
    return script
  }

  /** Replaces the members of a workflow that the patch has. Only steps and music clips are normalized. */
  updateScript(id: string, patch: Partial<WorkflowScript> = {}): WorkflowScript | null {
    const script = this.getScript(id)
    if (!script) return null
    // Changes the object in place, so references to the workflow stay valid. The patch must not
    // bring a different `id`, because the order and the folders refer to the old one and aren't
    // updated here.
    Object.assign(script, patch)
    if (Array.isArray(patch.steps)) script.steps = normalizedSteps(patch.steps)
    if (Array.isArray(patch.audios)) {
      script.audios = normalizedAudios(patch.audios)
      // `audio` mirrors the first clip and must follow each change of `audios`. An empty list
      // makes it null.
      script.audio = script.audios[0] ?? null
    }
    // Comes after the patch, so an `updatedAt` in the patch doesn't last.
    script.updatedAt = wfNow()
    this._save()
    return script
  }

  deleteScript(id: string): boolean {
    const { state } = this
    if (!this.getScript(id)) return false
    state.scripts = state.scripts.filter(script => script.id !== id)
    // Runs after the filter, so the deleted workflow can't be chosen again. Deleting the active A
    // from A, B makes B active; deleting the last one leaves null. "First" means first in
    // `scripts`, which can differ from the order of the list.
    if (state.activeScriptId === id) state.activeScriptId = state.scripts[0]?.id ?? null
    this.#removeFromList(id)
    this._save()
    return true
  }

  // Folders and the order of the list

  listRootEntries(): RootEntry[] {
    // Repairs the layout in memory without saving it. Keys that lead to no folder or workflow are
    // dropped, because `flatMap` removes the empty arrays.
    return this._normalizeLayout(this.state).order.flatMap(key => this.#entryOf(key) ?? [])
  }

  #entryOf(key: string): RootEntry | null {
    const { kind, id } = parsedRootKey(key)
    // Any kind other than a folder is looked up as a workflow.
    if (kind === 'folder') {
      const folder = this.getFolder(id)
      const scripts = folder?.scriptIds.flatMap(member => this.getScript(member) ?? []) ?? []
      return folder && { type: 'folder', id, folder, scripts }
    }
    const script = this.getScript(id)
    return script && { type: 'script', id, script }
  }

  getFolder(id: string): WorkflowFolder | null {
    return this.state.folders.find(folder => folder.id === id) ?? null
  }

  createFolder(name: string = defaultFolderName): WorkflowFolder {
    const folder = normalizedFolder({ name, collapsed: false })
    this.state.folders.push(folder)
    this.state.order.push(rootKey('folder', folder.id))
    this._save()
    return folder
  }

  renameFolder(id: string, name: string): WorkflowFolder | null {
    // An empty name keeps the current one. The default applies only when that gives no usable name
    // either.
    return this.#changeFolder(id, folder => ({
      name: nameOr(name || folder.name, defaultFolderName),
      updatedAt: wfNow(),
    }))
  }

  setFolderCollapsed(id: string, collapsed: boolean): WorkflowFolder | null {
    return this.#changeFolder(id, () => ({ collapsed: Boolean(collapsed) }))
  }

  /**
   * Shared path of the folder edits. The callback sees the folder before the change and returns
   * just the members to replace; an unknown id returns null and saves nothing.
   */
  #changeFolder(id: string, changed: (folder: WorkflowFolder) => Partial<WorkflowFolder>): WorkflowFolder | null {
    const folder = this.getFolder(id)
    if (!folder) return null
    Object.assign(folder, changed(folder))
    this._save()
    return folder
  }

  /** Deletes a folder. Its workflows move to the root, to the folder's position. */
  deleteFolder(id: string): boolean {
    const { state } = this
    const folder = this.getFolder(id)
    if (!folder) return false
    // The position is taken while the folder's key is still in the order. With A, folder, B and a
    // folder that holds C and D, it is 1, and the result is A, C, D, B. A folder that is missing
    // from the order gives -1, which becomes 0, the top.
    const position = Math.max(0, state.order.indexOf(rootKey('folder', id)))
    const rest = state.order.filter(key => key !== rootKey('folder', id))
    state.folders = state.folders.filter(other => other !== folder)
    state.order = insertedAt(rest, position, ...folder.scriptIds.map(member => rootKey('script', member)))
    return this.#saveLayout()
  }

  /** Moves a workflow into a folder, or to the root without a folder. Without an index it goes to the end. */
  moveScriptToFolder(scriptId: string, folderId: string | null = null, index: number | null = null): boolean {
    const folder = folderId ? this.getFolder(folderId) : null
    // Checked before anything is removed. An unknown folder id is refused and doesn't mean the
    // root, so the workflow stays where it was.
    if (!this.getScript(scriptId) || (folderId && !folder)) return false
    // Removal comes first, so the index counts positions in a list without this workflow. Moving A
    // in A, B, C to index 2 therefore gives B, C, A.
    this.#removeFromList(scriptId)
    if (folder) {
      folder.scriptIds = insertedAt(folder.scriptIds, index, scriptId)
      folder.updatedAt = wfNow()
    } else {
      this.state.order = insertedAt(this.state.order, index, rootKey('script', scriptId))
    }
    return this.#saveLayout()
  }

  moveRootEntry(key: string, beforeKey: string | null = null): boolean {
    const rest = this.state.order.filter(other => other !== key)
    // Looked up without the moved key, just as `moveRootEntryToIndex` counts. Moving A before C in
    // A, B, C finds C at 1 and gives B, A, C. A `beforeKey` that is null, unknown or the moved key
    // itself sends the entry to the end.
    const position = beforeKey ? rest.indexOf(beforeKey) : -1
    return this.moveRootEntryToIndex(key, position < 0 ? null : position)
  }

  moveRootEntryToIndex(key: string, index: number | null = null): boolean {
    if (!key) return false
    const rest = this.state.order.filter(other => other !== key)
    this.state.order = insertedAt(rest, index, key)
    return this.#saveLayout()
  }

  /**
   * Clears the workflow from the folders and the root alike, so callers needn't know where it was.
   * It doesn't save; they do that after their own changes.
   */
  #removeFromList(scriptId: string): void {
    for (const folder of this.state.folders) folder.scriptIds = folder.scriptIds.filter(id => id !== scriptId)
    this.state.order = this.state.order.filter(key => key !== rootKey('script', scriptId))
  }

  /**
   * Ignores what the repair returns, so it relies on the repair changing the state in place.
   * Returns true so that callers can end with it.
   */
  #saveLayout(): true {
    this._normalizeLayout(this.state)
    this._save()
    return true
  }

  exportLayout(scriptIds: readonly string[] | null = null, folderIds: readonly string[] | null = null): ExportedLayout {
    return layoutOf(this.state, scriptIds, folderIds)
  }

  // Used by imports

  _normalizeScript = ifRecord(normalizedScript)
  _normalizeStep = ifRecord(normalizedStep)
  _normalizeAudio = ifRecord(normalizedAudio)
  _normalizeFolder = ifRecord(normalizedFolder)
  _normalizeLayout = repairLayout

  _save(): void {
    // Hands over a shallow copy with reduced scripts, so the live workflows keep their `audio`.
    cpStateStore.setWorkflowState({ ...this.state, scripts: this.state.scripts.map(withoutRepeats) })
  }
}

/** Removes `audio`, which repeats the first clip of `audios`, perhaps with megabytes of music. */
function withoutRepeats({ audio: _, ...script }: WorkflowScript): UnknownRecord {
  return script
}

/** Loads the stored workflows. A list that can't be read is kept as a backup, and replaced by an empty one. */
function loadedLibrary(): WorkflowLibrary {
  const stored = cpStateStore.getWorkflowState()
  const isReadable = Array.isArray(stored.scripts)
  if (!isReadable) cpStateStore.savePatch({ [`${WORKFLOW_STORE_KEY}.bak`]: stored })
  const { folders, order, scripts, activeScriptId, ...others } = isReadable ? stored : blankWorkflows()
  // Scripts are normalized before the repair. `order` and `folders` go in as they were stored,
  // since the casts check nothing at run time.
  return repairLayout({
    ...others,
    activeScriptId: presentText(activeScriptId),
    scripts: normalizedScripts(scripts),
    order: order as string[],
    folders: folders as WorkflowFolder[],
  })
}

/**
 * Lets a normalizer take any value: what isn't a record gives null and never reaches it.
 */
function ifRecord<Normalized>(normalized: (raw: UnknownRecord) => Normalized): (raw: unknown) => Normalized | null {
  return raw => (isRecord(raw) ? normalized(raw) : null)
}

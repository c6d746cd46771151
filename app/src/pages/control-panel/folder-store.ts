/*
 * Keeps folders and the card ids in them, either in one bucket or in one bucket per model. Methods
 * get the bucket from `_bucket`, change it in place and call `_save`, which hands the whole state
 * of this store to `cpStateStore`. Positions are kept as `order` numbers, which deleting and
 * moving count afresh from 0. Folder objects are handed out uncopied, so a caller that changes one
 * changes the stored folder, while member lists are copied.
 */
import { comparable, isRecord, type UnknownRecord } from '../../../../shared/records.ts'
import { cpStateStore } from '../../services/cp-state-store.ts'
import { withMoved } from './order.ts'

/**
 * Further fields are allowed, and `addFolder` keeps them.
 */
export interface Folder extends UnknownRecord {
  readonly id: string
  name: string
  /**
   * Sort key for `getFolders`. A missing value counts as 0.
   */
  order: number
  /** Whether a click on the folder runs all its cards. Missing counts as true. */
  triggerEnabled?: boolean
}

/**
 * Whatever is left out besides the id and name gets a default in `addFolder`.
 */
export type NewFolder = Pick<Folder, 'id' | 'name'> & Partial<Folder>

export interface FolderBucket extends UnknownRecord {
  folders: Folder[]
  /** Card ids by folder id. Some of the cards may no longer exist. */
  memberships: Record<string, string[]>
}

export interface FolderStoreOptions {
  /** Whether each model has its own folders. */
  readonly modelScoped?: boolean
  /**
   * For added folders that don't say themselves whether a click runs their cards.
   */
  readonly defaultTriggerEnabled?: boolean
}

type NameProblem = 'empty' | 'duplicate'

/** Stores the folders of one tab. Folders only refer to cards, so a card can be in several folders. */
export class CPFolderStore {
  readonly storageKey: string
  readonly stateKey: string
  readonly options: Required<FolderStoreOptions>
  /**
   * With `modelScoped`, this holds the buckets under `models`; otherwise it is the only bucket
   * itself.
   */
  readonly state: UnknownRecord

  constructor(key: string, options: FolderStoreOptions = {}) {
    this.storageKey = key
    this.stateKey = key
    const { modelScoped = false, defaultTriggerEnabled = true } = options
    this.options = { modelScoped, defaultTriggerEnabled }
    this.state = cpStateStore.getFolderState(key)
    // A `models` value that isn't a record is replaced, since `_bucket` looks up keys in it.
    // Without model scope, the defaults are filled in here once, because `_bucket` then returns
    // the state without a check.
    if (modelScoped) this.state.models = isRecord(this.state.models) ? this.state.models : {}
    else withDefaults(this.state)
  }

  getFolders(modelKey = '__global__'): Folder[] {
    // Copies the array first, since `sort` would reorder the stored one. Folders with equal
    // numbers keep their stored sequence.
    return [...this._bucket(modelKey).folders].sort((a, b) => (a.order || 0) - (b.order || 0))
  }

  getFolder(modelKey: string, folderId: string): Folder | null {
    return this._bucket(modelKey).folders.find(folder => folder.id === folderId) ?? null
  }

  getMembers(modelKey: string, folderId: string): string[] {
    // An unknown folder gives an empty list. Changes to the copy aren't stored; use `setMembers`
    // for that.
    return [...(this._bucket(modelKey).memberships[folderId] ?? [])]
  }

  createFolder(
    modelKey: string,
    name: string,
  ): { readonly success: true; readonly folder: Folder } | { readonly success: false; readonly reason: NameProblem } {
    const reason = nameProblem(this._bucket(modelKey).folders, name)
    if (reason) return { success: false, reason }
    return { success: true, folder: this.addFolder(modelKey, { id: newFolderId(), name: name.trim() }) }
  }

  /** Adds a folder that already has an id, such as an imported one. */
  addFolder(modelKey: string, given: NewFolder): Folder {
    const { folders, memberships } = this._bucket(modelKey)
    // `given` comes last, so an imported folder keeps its own `order` and `triggerEnabled`.
    // Otherwise the folder goes to the end: with three folders present, it gets 3.
    const folder = { order: folders.length, triggerEnabled: this.options.defaultTriggerEnabled, ...given }
    folders.push(folder)
    // Keeps members that are already stored under this id.
    memberships[folder.id] ??= []
    this._save()
    return folder
  }

  renameFolder(
    modelKey: string,
    folderId: string,
    name: string,
  ): { readonly success: boolean; readonly reason?: NameProblem | 'not_found' } {
    const folder = this.getFolder(modelKey, folderId)
    if (!folder) return { success: false, reason: 'not_found' }
    // Leaves out the folder itself, or changing only the case of its name would count as a
    // duplicate.
    const others = this._bucket(modelKey).folders.filter(other => other !== folder)
    const reason = nameProblem(others, name)
    if (reason) return { success: false, reason }
    folder.name = name.trim()
    this._save()
    return { success: true }
  }

  deleteFolder(modelKey: string, folderId: string): boolean {
    const bucket = this._bucket(modelKey)
    const rest = bucket.folders.filter(folder => folder.id !== folderId)
    const isGone = rest.length < bucket.folders.length
    // Closes the gap in the numbers: 0, 1, 2 without the middle folder becomes 0, 1.
    bucket.folders = renumbered(rest)
    delete bucket.memberships[folderId]
    this._save()
    return isGone
  }

  toggleTrigger(modelKey: string, folderId: string): boolean | null {
    const folder = this.getFolder(modelKey, folderId)
    if (!folder) return null
    // Comparing with false makes a missing mark count as true: undefined and true both become
    // false, and only false becomes true.
    folder.triggerEnabled = folder.triggerEnabled === false
    this._save()
    return folder.triggerEnabled
  }

  addMember(modelKey: string, folderId: string, cardId: string): void {
    const members = this.getMembers(modelKey, folderId)
    this.setMembers(modelKey, folderId, members.includes(cardId) ? members : [...members, cardId])
  }

  removeMember(modelKey: string, folderId: string, cardId: string): void {
    const members = this.getMembers(modelKey, folderId)
    this.setMembers(
      modelKey,
      folderId,
      members.filter(id => id !== cardId),
    )
  }

  setMembers(modelKey: string, folderId: string, cardIds: readonly string[]): void {
    // Copies the ids, so the caller can go on changing its own array.
    this._bucket(modelKey).memberships[folderId] = [...cardIds]
    this._save()
  }

  /** Moves a folder to the position of another one. False if nothing changes. */
  moveFolder(modelKey: string, folderId: string, targetId: string): boolean {
    const bucket = this._bucket(modelKey)
    const ids = bucket.folders.map(folder => folder.id)
    // Nothing is renumbered or saved when `withMoved` returns no order.
    const order = withMoved(ids, folderId, targetId)
    if (!order) return false
    // `ids` has the same positions as `bucket.folders`, which is replaced only after the mapping,
    // so each index finds the right folder. For A, B, C, D with A moved to C, the result is B, C,
    // A, D, numbered 0 to 3.
    bucket.folders = renumbered(order.map(id => bucket.folders[ids.indexOf(id)] as Folder))
    this._save()
    return true
  }

  /** Returns the stored folders themselves, not a copy. Call `_save` after changing them. */
  _bucket(modelKey = '__global__'): FolderBucket {
    // Without model scope, the model key has no effect.
    if (!this.options.modelScoped) return this.state as FolderBucket
    const models = this.state.models as UnknownRecord
    // `Object.hasOwn` keeps a key such as 'constructor' from finding an inherited property.
    const bucket = Object.hasOwn(models, modelKey) && isRecord(models[modelKey]) ? models[modelKey] : {}
    // Attaches the bucket before returning it, or changes to a new one would be lost. Even reading
    // the folders of an unknown model therefore adds an empty bucket to the state.
    models[modelKey] = bucket
    return withDefaults(bucket)
  }

  _save(): void {
    cpStateStore.setFolderState(this.stateKey, this.state)
  }
}

/**
 * Repairs the given object in place and returns the same object. Only the two containers are
 * checked, not the folders in them.
 */
function withDefaults(bucket: UnknownRecord): FolderBucket {
  if (!Array.isArray(bucket.folders)) bucket.folders = []
  if (!isRecord(bucket.memberships)) bucket.memberships = {}
  return bucket as FolderBucket
}

/**
 * Returns null for a usable name. When renaming, the caller must leave the folder itself out of
 * `folders`.
 */
function nameProblem(folders: readonly Folder[], name: string): NameProblem | null {
  const wanted = comparable(name)
  if (!wanted) return 'empty'
  return folders.some(folder => comparable(folder.name) === wanted) ? 'duplicate' : null
}

/**
 * Numbers by position in the array, changes the folders themselves and returns the same array.
 */
function renumbered(folders: Folder[]): Folder[] {
  for (const [order, folder] of folders.entries()) folder.order = order
  return folders
}

export function newFolderId(): string {
  // The time in base 36 plus up to four random characters, so that folders made in the same
  // millisecond are unlikely to share an id.
  return `f_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}

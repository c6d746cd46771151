import type { ItemInstance, ItemRecord } from '../../../../bridge/control-panel.ts'

/** Milliseconds for which a local change counts although VTube Studio's list contradicts it. */
const maxPendingMs = 12_000

interface LocalItemState {
  /** Null if the instance was removed. */
  readonly added: { readonly fileName: string; readonly instance: ItemInstance } | null
  readonly until: number
}

/**
 * Recent changes that VTube Studio's list may not show yet: it lists a new item a little late, and a removed one until
 * it has faded out.
 */
export class RecentChanges {
  /** Changes by instance id. Only the last change of an instance counts. */
  readonly #changes = new Map<string, LocalItemState>()

  /** Whether any change isn't in VTube Studio's list yet. */
  get arePending(): boolean {
    return this.#changes.size > 0
  }

  add(fileName: string, instance: ItemInstance): void {
    this.#changes.set(instance.instanceID, { added: { fileName, instance }, until: Date.now() + maxPendingMs })
  }

  remove(instanceIDs: readonly string[]): void {
    const change = { added: null, until: Date.now() + maxPendingMs }
    for (const instanceID of instanceIDs) this.#changes.set(instanceID, change)
  }

  /** Removes all instances, including those with pending changes. */
  removeAll(others: readonly string[]): void {
    this.remove([...this.#changes.keys(), ...others])
  }

  clear(): void {
    this.#changes.clear()
  }

  /** True for an instance that was removed, though VTube Studio may still list it. */
  isRemoved(instanceID: string): boolean {
    return this.#changes.get(instanceID)?.added === null
  }

  /** Applies the pending local changes to the list that VTube Studio has just sent. */
  applyTo(items: readonly ItemRecord[]): readonly ItemRecord[] {
    const listed = new Set(items.flatMap(item => item.instances.map(({ instanceID }) => instanceID)))
    for (const [instanceID, { added, until }] of this.#changes) {
      const isAgreed = listed.has(instanceID) === (added !== null)
      if (isAgreed || until <= Date.now()) this.#changes.delete(instanceID)
    }
    if (!this.arePending) return items
    const addedItems = [...this.#changes.values()].flatMap(({ added }) => added ?? [])
    return items.map(item => {
      const left = item.instances.filter(({ instanceID }) => !this.#changes.has(instanceID))
      const added = addedItems.filter(({ fileName }) => fileName === item.fileName).map(({ instance }) => instance)
      return left.length === item.instances.length && added.length === 0
        ? item
        : withInstances(item, [...left, ...added])
    })
  }
}

export function withInstances(item: ItemRecord, instances: readonly ItemInstance[]): ItemRecord {
  return { ...item, instances, loadedCount: instances.length }
}

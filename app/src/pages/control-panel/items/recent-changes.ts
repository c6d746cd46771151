import type { ItemInstance, ItemRecord } from '../../../../bridge/control-panel.ts'

/** How long our own view of a change stands against VTube Studio's, in milliseconds. */
const longestDoubt = 12_000

interface LocalItemState {
  /** Null for one that has gone. */
  readonly added: { readonly fileName: string; readonly instance: ItemInstance } | null
  readonly until: number
}

/**
 * What was just done to the stage. VTube Studio lists an item that has come a little late, and one that fades out a
 * little too long. Until it agrees, what we know counts, but never for long.
 */
export class RecentChanges {
  /** By instance, so that the last change of each one counts. */
  readonly #changes = new Map<string, LocalItemState>()

  /** Whether VTube Studio has still to agree. */
  get areOpen(): boolean {
    return this.#changes.size > 0
  }

  add(fileName: string, instance: ItemInstance): void {
    this.#changes.set(instance.instanceID, { added: { fileName, instance }, until: Date.now() + longestDoubt })
  }

  remove(instanceIDs: readonly string[]): void {
    const change = { added: null, until: Date.now() + longestDoubt }
    for (const instanceID of instanceIDs) this.#changes.set(instanceID, change)
  }

  /** Also what was on its way in or out. */
  removeAll(others: readonly string[]): void {
    this.remove([...this.#changes.keys(), ...others])
  }

  clear(): void {
    this.#changes.clear()
  }

  /** The items as they are, from those that VTube Studio has just listed. */
  laidOver(items: readonly ItemRecord[]): readonly ItemRecord[] {
    const listed = new Set(items.flatMap(item => item.instances.map(({ instanceID }) => instanceID)))
    for (const [instanceID, { added, until }] of this.#changes) {
      const isAgreed = listed.has(instanceID) === (added !== null)
      if (isAgreed || until <= Date.now()) this.#changes.delete(instanceID)
    }
    if (!this.areOpen) return items
    const newcomers = [...this.#changes.values()].flatMap(({ added }) => added ?? [])
    return items.map(item => {
      const left = item.instances.filter(({ instanceID }) => !this.#changes.has(instanceID))
      const added = newcomers.filter(({ fileName }) => fileName === item.fileName).map(({ instance }) => instance)
      return left.length === item.instances.length && added.length === 0
        ? item
        : withInstances(item, [...left, ...added])
    })
  }
}

export function withInstances(item: ItemRecord, instances: readonly ItemInstance[]): ItemRecord {
  return { ...item, instances, loadedCount: instances.length }
}

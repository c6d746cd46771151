import type { PanelTabs, TabId } from './panel.ts'
import type { CPTabBase } from './tab-base.ts'

export interface RegisteredTab {
  readonly id: TabId
  readonly labelKey: string
  readonly icon: string
  readonly tab: CPTabBase
}

/** The panel's tabs, in the order of their registration. */
export class TabRegistry {
  readonly #tabs = new Map<TabId, RegisteredTab>()

  /** Adds a tab, unless there is one with this id already. */
  registerTab(id: TabId, labelKey: string, icon: string, tab: CPTabBase): void {
    if (!this.#tabs.has(id)) this.#tabs.set(id, { id, labelKey, icon, tab })
  }

  getTab<Id extends TabId>(id: Id): PanelTabs[Id] | undefined {
    return this.#tabs.get(id)?.tab as PanelTabs[Id] | undefined
  }

  get(id: TabId): RegisteredTab | undefined {
    return this.#tabs.get(id)
  }

  get ids(): readonly TabId[] {
    return [...this.#tabs.keys()]
  }

  get tabs(): readonly CPTabBase[] {
    return [...this.#tabs.values()].map(({ tab }) => tab)
  }
}

import type { Panel } from '../../panel.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import { bringsOtherModel } from '../reload/steps-in-wait.ts'
import { isUnread } from '../run/unread-tabs.ts'
import type { WorkflowStep } from '../workflow-records.ts'

interface Known {
  readonly name: string
  readonly requiresReload?: unknown
}

/**
 * What the tabs had when the page was drawn last. Clips are drawn with each frame of a drag, and to look through a
 * thousand cards for each of them would take too long.
 */
export class CatalogGlance {
  readonly #catalog: WorkflowCatalog
  readonly #panel: Panel
  readonly #modules = new Map<string, Map<string, Known | null>>()
  #isOfOtherModel = false

  constructor(panel: Panel, catalog: WorkflowCatalog) {
    this.#panel = panel
    this.#catalog = catalog
  }

  resolveResource(moduleId: string, id: string, type: string): Known | null {
    const known = this.#modules.get(moduleId) ?? this.#look(moduleId)
    const key = `${type}:${id}`
    let resource = known.get(key)
    if (resource === undefined) {
      // Some tabs find a resource under more names than the one they list
      resource = this.#catalog.resolveResource(moduleId, id, type)
      known.set(key, resource)
    }
    return resource
  }

  /** False while nobody can say what the tab has. */
  knows(moduleId: string): boolean {
    if (moduleId === 'expressions') return this.#panel._currentModelId !== null && !this.#isOfOtherModel
    return !isUnread(this.#panel, moduleId)
  }

  #look(moduleId: string): Map<string, Known | null> {
    const listed = this.#catalog.getTab(moduleId)?.listWorkflowResources() ?? []
    const known = new Map<string, Known | null>(listed.map(resource => [`${resource.type}:${resource.id}`, resource]))
    this.#modules.set(moduleId, known)
    return known
  }

  /** Something may have changed, or other steps are on the page. */
  forget(steps: readonly WorkflowStep[]): void {
    this.#modules.clear()
    this.#isOfOtherModel = bringsOtherModel(this.#panel, steps)
  }
}

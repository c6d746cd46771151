import { isNotLoaded } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import type { ReloadMarks, TabResource } from '../../resource.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import { loadsOtherModel } from '../reload/steps-needing-reload.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { changesText, expressionChanges } from './expression-changes.ts'

interface KnownResource extends ReloadMarks {
  readonly name: string
}

/**
 * Caches what the steps' targets are and do until the workflow tab is drawn again. Clips are drawn with each frame of a
 * drag, and searching a thousand cards for each clip would take too long.
 */
export class CatalogSnapshot {
  readonly #catalog: WorkflowCatalog
  readonly #panel: Panel
  readonly #modules = new Map<string, Map<string, KnownResource | null>>()
  readonly #names = new Map<string, ReadonlySet<string>>()
  #loadsOtherModel = false
  #script: WorkflowScript | null = null
  #changes: ReturnType<typeof expressionChanges> | null = null
  /** The list that `#changes` was calculated from. */
  #hotkeys: Panel['hotkeys'] = []

  constructor(panel: Panel, catalog: WorkflowCatalog) {
    this.#panel = panel
    this.#catalog = catalog
  }

  resolveResource(moduleId: string, id: string, type: string): KnownResource | null {
    const known = this.#modules.get(moduleId) ?? this.#loadModule(moduleId)
    const key = `${type}:${id}`
    let resource = known.get(key)
    if (resource === undefined) {
      // Some tabs also find a resource by ids that they don't list
      resource = this.#catalog.resolveResource(moduleId, id, type)
      known.set(key, resource)
    }
    return resource
  }

  /** False while the tab's list isn't loaded: a resource that wasn't found may still exist. */
  isListLoaded(moduleId: string): boolean {
    if (moduleId === 'expressions') return this.#panel._currentModelId !== null && !this.#loadsOtherModel
    return !isNotLoaded(this.#panel, moduleId)
  }

  get isModelLoaded(): boolean {
    return this.#panel.modelInfo !== null
  }

  /** True when the tab has a card with this name. */
  hasName(moduleId: string, name: string): boolean {
    let names = this.#names.get(moduleId)
    if (!names) {
      names = new Set(this.#listResources(moduleId).map(resource => resource.name))
      this.#names.set(moduleId, names)
    }
    return names.has(name)
  }

  /** Returns whether the step turns its expressions on or off, such as "on, off". Empty if it does neither. */
  expressionChange(stepId: string): string {
    const { hotkeys } = this.#panel
    if (!this.#script) return ''
    if (!this.#changes || this.#hotkeys !== hotkeys) {
      this.#hotkeys = hotkeys
      this.#changes = expressionChanges(this.#panel, this.#script)
    }
    return changesText(this.#changes.get(stepId) ?? [])
  }

  #loadModule(moduleId: string): Map<string, KnownResource | null> {
    const known = new Map<string, KnownResource | null>(
      this.#listResources(moduleId).map(resource => [`${resource.type}:${resource.id}`, resource]),
    )
    this.#modules.set(moduleId, known)
    return known
  }

  #listResources(moduleId: string): readonly TabResource[] {
    return this.#catalog.getTab(moduleId)?.listWorkflowResources() ?? []
  }

  /** Clears the cache. `script`: the workflow that is drawn next. */
  reset(script: WorkflowScript): void {
    this.#modules.clear()
    this.#names.clear()
    this.#script = script
    this.#changes = null
    this.#loadsOtherModel = loadsOtherModel(this.#panel, script.steps)
  }
}

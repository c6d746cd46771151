/*
 * Answers by module id what the other control panel tabs offer to workflows, and passes each
 * resource through one normalizer with the module's id and label as defaults. Both lookups go
 * through `getTab`, so an id without a tab gives an empty list instead of an error. The caching
 * subclass overrides only the lookup of a single resource; listing still asks the tab.
 */
import type { Panel, TabId } from '../panel.ts'
import type { CPResource } from '../resource.ts'
import { CPResourceProtocol, type ResourceDefaults } from '../resource-protocol.ts'
import type { CPTabBase } from '../tab-base.ts'
import { moduleLabelOf, WORKFLOW_MODULES, type WorkflowModule } from './step-types.ts'

/** Gives workflows the resources of the other tabs. Nothing is cached, so they are always current. */
export class WorkflowCatalog {
  readonly #panel: Pick<Panel, 'getTab'>

  constructor(panel: Pick<Panel, 'getTab'>) {
    this.#panel = panel
  }

  getTab(moduleId: string): CPTabBase | null {
    return this.#panel.getTab(moduleId as TabId) ?? null
  }

  listModules(): WorkflowModule[] {
    return [...WORKFLOW_MODULES]
  }

  listResources(moduleId: string): CPResource[] {
    const resources = this.getTab(moduleId)?.listWorkflowResources() ?? []
    // A resource that normalizes to null becomes an empty array, which `flatMap` drops from the
    // list.
    return resources.flatMap(resource => CPResourceProtocol.normalize(resource, defaultsFor(moduleId)) ?? [])
  }

  resolveResource(moduleId: string, id: string, type: string | null = null): CPResource | null {
    const resource = this.getTab(moduleId)?.resolveWorkflowResource(id, type)
    return CPResourceProtocol.normalize(resource, defaultsFor(moduleId))
  }
}

/** Caches resources for exports, in which thousands of steps use the same few. The tabs must not change meanwhile. */
export class CachingCatalog extends WorkflowCatalog {
  readonly #cache = new Map<string, CPResource | null>()

  override resolveResource(moduleId: string, id: string, type: string | null = null): CPResource | null {
    // JSON keeps the parts apart, and a null type distinct from the text "null".
    const key = JSON.stringify([moduleId, id, type])
    const cached = this.#cache.get(key)
    // Null is a stored answer too, so a resource that wasn't found isn't looked up again.
    if (cached !== undefined) return cached
    const resource = super.resolveResource(moduleId, id, type)
    this.#cache.set(key, resource)
    return resource
  }
}

function defaultsFor(moduleId: string): ResourceDefaults {
  return { moduleId, moduleLabel: moduleLabelOf(moduleId) }
}

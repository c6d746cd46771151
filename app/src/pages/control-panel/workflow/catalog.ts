import type { Panel, TabId } from '../panel.ts'
import type { CPResource } from '../resource.ts'
import { CPResourceProtocol, type ResourceDefaults } from '../resource-protocol.ts'
import type { CPTabBase } from '../tab-base.ts'
import { moduleLabelOf, WORKFLOW_MODULES, type WorkflowModule } from './step-types.ts'

/** The only way from workflows to the tabs. It remembers nothing, so it always tells what the tabs have now. */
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
    return resources.flatMap(resource => CPResourceProtocol.normalize(resource, defaultsFor(moduleId)) ?? [])
  }

  resolveResource(moduleId: string, id: string, type: string | null = null): CPResource | null {
    const resource = this.getTab(moduleId)?.resolveWorkflowResource(id, type)
    return CPResourceProtocol.normalize(resource, defaultsFor(moduleId))
  }
}

/** For work during which the tabs stay as they are: thousands of steps use the same few things. */
export class RememberingCatalog extends WorkflowCatalog {
  readonly #known = new Map<string, CPResource | null>()

  override resolveResource(moduleId: string, id: string, type: string | null = null): CPResource | null {
    const key = JSON.stringify([moduleId, id, type])
    const known = this.#known.get(key)
    if (known !== undefined) return known
    const resource = super.resolveResource(moduleId, id, type)
    this.#known.set(key, resource)
    return resource
  }
}

function defaultsFor(moduleId: string): ResourceDefaults {
  return { moduleId, moduleLabel: moduleLabelOf(moduleId) }
}

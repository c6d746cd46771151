import { CPAssetPolicy } from '../asset-policy.ts'
import type { TabResource } from '../resource.ts'
import { withoutFolderSteps } from '../share/workflows/folder-steps.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import {
  expandWorkflowShareResources,
  type StepResource,
  scriptStepResources,
} from '../share/workflows/step-resources.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { type AssetOwners, distinctAssetIds } from './ids/distinct-ids.ts'

/** What one workflow brings into a package. */
export interface PresetContents {
  readonly script: WorkflowScript
  readonly stepResources: readonly StepResource[]
  /** The same with the members of folders. Each stands here once. */
  readonly resources: readonly TabResource[]
}

/** What a workflow uses, as far as it is known in the panel. */
export function presetContents(host: Pick<ShareHost, 'catalog'>, given: WorkflowScript): PresetContents {
  const script = withoutFolderSteps(given, host.catalog)
  const scenes = new Map(script.steps.map(({ id, params }) => [id, params]))
  // A scene from an earlier package stands in its step alone
  const stepResources = scriptStepResources(host, [script]).map(resource =>
    resource.type === 'itemScene' && !resource.params ? { ...resource, params: scenes.get(resource.stepId) } : resource,
  )
  const resources = expandWorkflowShareResources(host, stepResources).filter(CPAssetPolicy.canExportResource)
  return { script, stepResources, resources }
}

/** Everything that goes into one package must have an id of its own there. */
export function withDistinctIds(contents: readonly PresetContents[], owners: AssetOwners): readonly PresetContents[] {
  const all = contents.flatMap(({ resources }) => resources)
  const withOwnId = distinctAssetIds(all, owners)
  return contents.map(({ script, stepResources, resources }) => ({
    script,
    stepResources: stepResources.map(withOwnId),
    resources: resources.map(withOwnId),
  }))
}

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

/** A workflow with everything that it uses. */
export interface PresetContents {
  readonly script: WorkflowScript
  readonly stepResources: readonly StepResource[]
  /** The resources of all steps and the members of their folders, without duplicates. */
  readonly resources: readonly TabResource[]
}

/** Returns what a workflow uses. Leaves out resources that the control panel doesn't know. */
export function presetContents(host: Pick<ShareHost, 'catalog'>, given: WorkflowScript): PresetContents {
  const script = withoutFolderSteps(given, host.catalog)
  const scenes = new Map(script.steps.map(({ id, params }) => [id, params]))
  // A scene from an earlier package is stored only in its step
  const stepResources = scriptStepResources(host, [script]).map(resource =>
    resource.type === 'itemScene' && !resource.params ? { ...resource, params: scenes.get(resource.stepId) } : resource,
  )
  const resources = expandWorkflowShareResources(host, stepResources).filter(CPAssetPolicy.canExportResource)
  return { script, stepResources, resources }
}

/** Gives all resources of a package distinct asset ids. */
export function withDistinctIds(contents: readonly PresetContents[], owners: AssetOwners): readonly PresetContents[] {
  const all = contents.flatMap(({ resources }) => resources)
  const withOwnId = distinctAssetIds(all, owners)
  return contents.map(({ script, stepResources, resources }) => ({
    script,
    stepResources: stepResources.map(withOwnId),
    resources: resources.map(withOwnId),
  }))
}

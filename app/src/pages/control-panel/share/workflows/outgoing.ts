import type { Panel } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import { RememberingCatalog, type WorkflowCatalog } from '../../workflow/catalog.ts'
import { refreshSourceBackedItemSceneSteps } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { type ModelFile, modelFilesOf } from '../model-files.ts'
import { withoutFolderSteps } from './folder-steps.ts'
import { sceneItems, withPortableScene } from './scene-files.ts'
import type { ShareHost } from './share-host.ts'
import { expandWorkflowShareResources, hasTarget, targetOf } from './step-resources.ts'

/**
 * The workflows as they run on another computer: with the user's item scenes as they are now, and without steps that run
 * folders of his. `catalog` knows the tabs whose folders stay at home.
 */
export async function outgoingWorkflows(
  host: Pick<ShareHost, 'cp'>,
  scripts: readonly WorkflowScript[],
  catalog: Pick<WorkflowCatalog, 'getTab'>,
): Promise<readonly WorkflowScript[]> {
  const outgoing: WorkflowScript[] = []
  for (const given of scripts) {
    const script = withoutFolderSteps(await refreshSourceBackedItemSceneSteps(given, host.cp), catalog)
    outgoing.push({ ...script, steps: script.steps.map(withPortableScene) })
  }
  return outgoing
}

/** For one question: tells of workflows which models would go along with them. */
export function modelsOfWorkflows(cp: Panel): (scripts: readonly WorkflowScript[]) => readonly ModelFile[] {
  const host = { cp, catalog: new RememberingCatalog(cp) }
  return scripts => modelFilesOf(cp, neededResources(host, scripts, targetsOf(host, scripts)))
}

export function targetsOf(
  host: Pick<ShareHost, 'catalog'>,
  scripts: readonly WorkflowScript[],
): readonly TabResource[] {
  const steps = scripts.flatMap(script => script.steps).filter(hasTarget)
  return steps.flatMap(step => targetOf(host, step) ?? [])
}

/** What the steps use, with what lies in their folders and what their item scenes show. The scenes are in the steps. */
export function neededResources(
  host: Pick<ShareHost, 'catalog' | 'cp'>,
  scripts: readonly WorkflowScript[],
  used: readonly TabResource[],
): readonly TabResource[] {
  const others = used.filter(({ type }) => type !== 'itemScene')
  const steps = scripts.flatMap(script => script.steps)
  return [...expandWorkflowShareResources(host, others), ...sceneItems(host.cp, steps)]
}

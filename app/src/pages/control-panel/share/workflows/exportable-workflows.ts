import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { Panel } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import { CachingCatalog, type WorkflowCatalog } from '../../workflow/catalog.ts'
import { isItemSceneStep, refreshSourceBackedItemSceneSteps } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { modelFilesOf, type SharedModel } from '../model-files.ts'
import { withoutFolderSteps } from './folder-steps.ts'
import { sceneItems, withPortableScene } from './scene-files.ts'
import type { ShareHost } from './share-host.ts'
import { expandWorkflowShareResources, hasTarget, targetOf } from './step-resources.ts'

/**
 * Prepares workflows for another computer: updates their item scenes, and replaces steps that run one of the user's
 * folders. `catalog` returns null for tabs whose folders are exported as well.
 */
export async function exportableWorkflows(
  host: Pick<ShareHost, 'cp'>,
  scripts: readonly WorkflowScript[],
  catalog: Pick<WorkflowCatalog, 'getTab'>,
): Promise<readonly WorkflowScript[]> {
  const exportable: WorkflowScript[] = []
  for (const given of scripts) {
    const current = await refreshSourceBackedItemSceneSteps(given, host.cp)
    // A scene that has lost a file can't be described any more: share it as it was, so that the file is named as missing
    const steps = current.steps.map((step, index) => (isUnknownScene(step) ? (given.steps[index] ?? step) : step))
    const script = withoutFolderSteps({ ...current, steps }, catalog)
    exportable.push(withoutOrigin({ ...script, steps: script.steps.map(withPortableScene) }))
  }
  return exportable
}

function isUnknownScene(step: WorkflowStep): boolean {
  return isItemSceneStep(step) && ItemSceneConfigProtocol.fromStep(step) === null
}

/** Removes the record of an earlier import. It also names targets of steps that the user has deleted. */
export function withoutOrigin(script: WorkflowScript): WorkflowScript {
  return { ...script, manifest: { schema: 'cp_bundle', resources: [], missing: [] } }
}

/**
 * Returns a function that lists the models that workflows would include in an export. Use it for one dialog only, since
 * it caches the cards.
 */
export function modelsOfWorkflows(cp: Panel): (scripts: readonly WorkflowScript[]) => readonly SharedModel[] {
  const host = { cp, catalog: new CachingCatalog(cp) }
  return scripts => modelFilesOf(cp, neededResources(host, scripts, targetsOf(host, scripts)))
}

export function targetsOf(
  host: Pick<ShareHost, 'catalog'>,
  scripts: readonly WorkflowScript[],
): readonly TabResource[] {
  const steps = scripts.flatMap(script => script.steps).filter(hasTarget)
  return steps.flatMap(step => targetOf(host, step) ?? [])
}

/**
 * Returns what the steps use, with the members of folders and the files of item scenes. The scenes themselves are
 * stored in the steps.
 */
export function neededResources(
  host: Pick<ShareHost, 'catalog' | 'cp'>,
  scripts: readonly WorkflowScript[],
  used: readonly TabResource[],
): readonly TabResource[] {
  const others = used.filter(({ type }) => type !== 'itemScene')
  const steps = scripts.flatMap(script => script.steps)
  return [...expandWorkflowShareResources(host, others), ...sceneItems(host.cp, steps)]
}

import { recordOf } from '../../../../../../shared/records.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import { isSourceBackedLocalItemSceneStep } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { ShareHost } from './share-host.ts'
import { targetOf } from './step-resources.ts'

/**
 * Runs take the user's own item scenes as they are now, by their names. One from outside must not become another that
 * only has its name.
 */
export function keepForeignScenes(host: Pick<ShareHost, 'catalog'>, script: WorkflowScript): void {
  for (const step of script.steps.filter(isSourceBackedLocalItemSceneStep)) {
    const own = targetOf(host, step)
    if (!own || contentOf(own) !== contentOf(step)) step.meta = { ...step.meta, source: 'import' }
  }
}

/** The arrangement, and the files in it. */
function contentOf(holder: { readonly params?: unknown }): string {
  const scene = ItemSceneConfigProtocol.normalize(holder.params)
  const files = scene?.bindings.map(binding => recordOf(binding).contentSha256)
  return JSON.stringify([scene?.template.templateSha256, files])
}

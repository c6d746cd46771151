import { recordOf } from '../../../../../../shared/records.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import { isSourceBackedLocalItemSceneStep } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { ShareHost } from './share-host.ts'
import { targetOf } from './step-resources.ts'

/**
 * Marks item scenes as imported unless the user has the same one. A run replaces unmarked scenes with the user's own of
 * the same name.
 */
export function markImportedScenes(host: Pick<ShareHost, 'catalog'>, script: WorkflowScript): void {
  for (const step of script.steps.filter(isSourceBackedLocalItemSceneStep)) {
    const own = targetOf(host, step)
    if (!own || contentOf(own) !== contentOf(step)) step.meta = { ...step.meta, source: 'import' }
  }
}

/**
 * Returns a text that is equal for scenes with the same arrangement of the same files. Ignores pages from the web, which
 * have no file: they are removed from shared scenes.
 */
function contentOf(holder: { readonly params?: unknown }): string {
  const scene = ItemSceneConfigProtocol.normalize(holder.params)
  const files = scene?.bindings.map(binding => recordOf(binding).contentSha256).filter(Boolean)
  return JSON.stringify([scene?.template.templateSha256, files])
}

import { filledText, recordOf } from '../../../../../shared/records.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import { hasTarget, targetOf } from '../share/workflows/step-resources.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'

/**
 * Returns the names of targets and music that are neither in the package nor on the creator's computer. Ignores
 * expressions: they belong to a model, which may not be loaded now.
 */
export function missingTargets(
  host: Pick<ShareHost, 'catalog'>,
  { steps, audios }: WorkflowScript,
  packed: ReadonlySet<unknown>,
): readonly string[] {
  const isLeftOut = (meta: unknown) => !packed.has(recordOf(meta).assetId)
  const missing = steps
    .filter(step => hasTarget(step) && step.moduleId !== 'expressions' && step.meta.assetless !== true)
    .filter(step => isLeftOut(step.meta) && targetOf(host, step) === null)
  return [
    ...missing.map(({ displayName, targetName, targetId }) => filledText(displayName, targetName, targetId)),
    ...audios.filter(({ meta }) => isLeftOut(meta)).map(({ name, id }) => filledText(name, id)),
  ]
}

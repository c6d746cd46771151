import { recordOf } from '../../../../../shared/records.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import { hasTarget, targetOf } from '../share/workflows/step-resources.ts'
import { filledText } from '../workflow/values.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'

/**
 * Names of what a packaged workflow wants and nobody will get, since its creator does not have it, either.
 * Expressions come with their model, which need not be on stage now.
 */
export function missingTargets(
  host: Pick<ShareHost, 'catalog'>,
  { steps, audios }: WorkflowScript,
  packed: ReadonlySet<unknown>,
): readonly string[] {
  const isLeftOut = (meta: unknown) => !packed.has(recordOf(meta).assetId)
  const gone = steps
    .filter(step => hasTarget(step) && step.moduleId !== 'expressions' && step.meta.assetless !== true)
    .filter(step => isLeftOut(step.meta) && targetOf(host, step) === null)
  return [
    ...gone.map(({ displayName, targetName, targetId }) => filledText(displayName, targetName, targetId)),
    ...audios.filter(({ meta }) => isLeftOut(meta)).map(({ name, id }) => filledText(name, id)),
  ]
}

import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { wfNow } from '../../workflow/ids.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/records.ts'
import { bringsItsScene } from '../../workflow/run/item-scene-steps.ts'
import { filledText } from '../../workflow/values.ts'
import type { ShareHost } from './host.ts'
import { hasTarget, targetOf } from './step-resources.ts'

/** Writes down what the workflow came with, and marks the steps whose target this panel does not have. */
export function annotateImportedScript(
  host: Pick<ShareHost, 'catalog'>,
  script: WorkflowScript,
  { schema, options }: UnknownRecord,
): void {
  const checked = script.steps.filter(hasTarget).map(step => ({ step, entry: entryOf(host, step) }))
  for (const { step, entry } of checked) if (!entry.available) step.meta = { ...step.meta, missingResource: true }
  const resources = checked.map(({ entry }) => entry)
  script.manifest = {
    schema: schema || 'cp_bundle',
    importedAt: wfNow(),
    options: { ...recordOf(options) },
    resources,
    missing: resources.filter(({ available }) => !available),
  }
}

function entryOf(host: Pick<ShareHost, 'catalog'>, step: WorkflowStep) {
  const { moduleId, targetId, resourceId, targetType, type, displayName, targetName, resourceName } = step
  const id = filledText(targetId, resourceId)
  return {
    moduleId,
    resourceId: id,
    resourceType: targetType || type,
    name: filledText(displayName, targetName, resourceName, id),
    available: targetOf(host, step) !== null || bringsItsScene(step),
  }
}

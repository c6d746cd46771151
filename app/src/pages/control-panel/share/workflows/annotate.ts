import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { wfNow } from '../../workflow/ids.ts'
import { bringsItsTarget } from '../../workflow/run/item-scene-steps.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { sceneFilesOf } from './scene-files.ts'
import type { ShareHost } from './share-host.ts'
import { hasTarget, isSharedType, targetOf } from './step-resources.ts'

/**
 * Writes down what the workflow came with, and marks the steps whose target this panel does not have. `files`: what came
 * along, as it is called here.
 */
export function annotateImportedScript(
  host: Pick<ShareHost, 'catalog' | 'cp'>,
  script: WorkflowScript,
  { schema, options }: UnknownRecord,
  files: ReadonlySet<unknown> = new Set(),
  expressionModelID = '',
): void {
  const isOnStage = expressionModelID !== '' && expressionModelID === host.cp.modelInfo?.modelID
  const isHere = (file: string) => files.has(file) || host.catalog.resolveResource('items', file, 'item') !== null
  const isAvailable = (step: WorkflowStep) => {
    // What another model has is not known before it is on stage
    if (step.moduleId === 'expressions' && !isOnStage) return true
    if (!bringsItsTarget(step)) return targetOf(host, step) !== null
    // Those of a package are in their places
    return step.meta.source !== 'import' || sceneFilesOf(step).every(isHere)
  }
  const checked = script.steps.filter(hasTarget).map(step => ({ step, entry: checkedEntry(step, isAvailable(step)) }))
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

function checkedEntry(step: WorkflowStep, available: boolean) {
  const { moduleId, targetId, resourceId, targetType, type, displayName, targetName, resourceName } = step
  const id = filledText(targetId, resourceId)
  return {
    moduleId,
    resourceId: id,
    resourceType: targetType || type,
    name: filledText(displayName, targetName, resourceName, id),
    available,
  }
}

/** Names of what imported workflows want and do not find here. */
export function missingHere(scripts: readonly WorkflowScript[]): readonly string[] {
  const missing = scripts.flatMap(({ manifest }) => (Array.isArray(manifest.missing) ? manifest.missing : []))
  const music = scripts.flatMap(getAudios).filter(clip => clip.missing)
  return [...missing.filter(({ resourceType }) => isSharedType(resourceType)), ...music].map(({ name }) => name)
}

import { recordOf, textOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { clearWorkflowReloadMarkers, rewriteWorkflowAssetReferences } from '../rewriting/rewrite-workflow.ts'
import { freeWorkflowName } from './workflow-name.ts'

/** A package's workflow as one that the user can change, made of what is installed on this computer. */
export function prepareWorkflowForImport(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
  takenNames: ReadonlySet<string>,
  installed: InstalledAssets,
): WorkflowScript {
  const { packageId, livePresetId, title, compatibility, notes, authorNote } = preset
  const now = Date.now()
  const own = {
    ...workflow,
    name: freeWorkflowName(title || workflow.name || '直播预设', takenNames),
    createdAt: now,
    updatedAt: now,
    meta: {
      ...workflow.meta,
      packageId,
      livePresetId,
      livePresetTitle: title,
      compatibility: recordOf(compatibility),
      notes: Array.isArray(notes) ? notes : [],
      authorNote: textOf(authorNote),
    },
    steps: workflow.steps.map(step => {
      const { source, packageId: origin } = step.meta
      const meta = { ...step.meta, source: source || 'official_package', packageId: origin || packageId, livePresetId }
      return { ...step, meta }
    }),
  }
  return clearWorkflowReloadMarkers(rewriteWorkflowAssetReferences(own, preset, installed))
}

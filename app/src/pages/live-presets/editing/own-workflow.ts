/*
 * Derives an editable workflow from a packaged one without changing the original's own fields, by
 * building new objects. It first sets the name and the origin, then points the references at the
 * installed assets, adds the user's item positions, and finally clears the reload markers.
 */
import { recordOf, textOf, valuesIn } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { applyItemSceneCalibrations } from '../calibration/item-scene-calibration.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { clearWorkflowReloadMarkers, rewriteWorkflowAssetReferences } from '../rewriting/rewrite-workflow.ts'
import { freeWorkflowName } from './workflow-name.ts'

/**
 * Turns a package's workflow into one that the user can edit, with references to the assets installed on this computer
 * and with the user's positions of its items.
 */
export function prepareWorkflowForImport(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
  usedNames: ReadonlySet<string>,
  installed: InstalledAssets,
): WorkflowScript {
  const { packageId, livePresetId, title, compatibility, notes, authorNote } = preset
  // One reading of the clock makes both times equal in a new copy.
  const now = Date.now()
  const own = {
    ...workflow,
    name: freeWorkflowName(title || workflow.name || '直播预设', usedNames),
    createdAt: now,
    updatedAt: now,
    meta: {
      ...workflow.meta,
      packageId,
      livePresetId,
      livePresetTitle: title,
      compatibility: recordOf(compatibility),
      notes: valuesIn(notes),
      authorNote: textOf(authorNote),
    },
    steps: workflow.steps.map(step => {
      // A source or package that the step already names is kept, and only gaps are filled. The
      // preset's id is overwritten in every step.
      const { source, packageId: origin } = step.meta
      const meta = { ...step.meta, source: source || 'official_package', packageId: origin || packageId, livePresetId }
      return { ...step, meta }
    }),
  }
  const installedWorkflow = rewriteWorkflowAssetReferences(own, preset, installed)
  // The inner call runs first, so the markers are cleared from the steps that already have the
  // user's positions.
  return clearWorkflowReloadMarkers(applyItemSceneCalibrations(installedWorkflow, preset))
}

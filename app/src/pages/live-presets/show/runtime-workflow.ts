/*
 * Turns a packaged workflow into the script for one run. A copy gets its identity and meta data
 * first, then references to installed assets, the preset's wind, and the item scene calibrations.
 * Reload markers are cleared last, from the result of all these steps.
 */
import { recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import { withImportedWind } from '../../control-panel/share/workflows/imported-wind.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import type { PresetAdjustment } from '../page-parts.ts'
import { resourceConfigsFromLivePreset } from '../resources/preset-configs.ts'
import { clearWorkflowReloadMarkers, rewriteWorkflowAssetReferences } from '../rewriting/rewrite-workflow.ts'
import { simpleHash } from '../simple-hash.ts'

/** Returns a copy of a package's workflow that plays the assets installed on this computer. */
export function prepareWorkflowForRuntime(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
  installed: InstalledAssets,
  adjustment: Pick<PresetAdjustment, 'applyItemSceneCalibrations'>,
): WorkflowScript {
  const { packageId, livePresetId, title, compatibility } = preset
  // The keys after the spread win over the workflow's own. A workflow without an id gets one
  // hashed from package and preset, so it is the same at each run.
  const own = {
    ...plainCopy(workflow),
    id: workflow.id || `live_preset_runtime_${simpleHash(`${packageId}:${livePresetId}`)}`,
    name: title || workflow.name || '直播预设',
    playheadMs: 0,
    meta: {
      ...workflow.meta,
      source: 'official_live_preset_runtime',
      packageId,
      livePresetId,
      livePresetTitle: title,
      compatibility: recordOf(compatibility),
    },
  }
  const installedWorkflow = rewriteWorkflowAssetReferences(own, preset, installed)
  // Only wind configs are taken, and they are resolved against the installed assets.
  const wind = resourceConfigsFromLivePreset(preset, { installedAssets: installed, domains: ['physicsWind'] })
  return clearWorkflowReloadMarkers(
    adjustment.applyItemSceneCalibrations(withImportedWind(installedWorkflow, wind), preset),
  )
}

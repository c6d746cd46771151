import { recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import { withOwnWind } from '../../control-panel/share/workflows/own-wind.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import type { PresetFitting } from '../page-parts.ts'
import { resourceConfigsFromLivePreset } from '../resources/preset-configs.ts'
import { clearWorkflowReloadMarkers, rewriteWorkflowAssetReferences } from '../rewriting/rewrite-workflow.ts'
import { simpleHash } from '../simple-hash.ts'

/** A package's workflow as it plays on this computer. The one given stays as it is. */
export function prepareWorkflowForRuntime(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
  installed: InstalledAssets,
  fitting: Pick<PresetFitting, 'applyItemSceneCalibrations'>,
): WorkflowScript {
  const { packageId, livePresetId, title, compatibility } = preset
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
  const placed = rewriteWorkflowAssetReferences(own, preset, installed)
  const wind = resourceConfigsFromLivePreset(preset, { installedAssets: installed, domains: ['physicsWind'] })
  return clearWorkflowReloadMarkers(fitting.applyItemSceneCalibrations(withOwnWind(placed, wind), preset))
}

import { VersionedCache } from '../../../../../shared/async/versioned-cache.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { packagedWorkflow } from './packaged-workflow.ts'
import { livePresetRuntimeKey } from './preset-key.ts'

export interface PackagedPreset {
  readonly workflow: WorkflowScript
  readonly preset: LivePresetSummary
}

/** Cached workflows. Reading one starts a process, so each is read only once, if possible before the user clicks. */
const workflowCache = new VersionedCache<PackagedPreset>()
let storeVersion = 0

/** Clears the cached workflows. Call this when packages may have changed. */
export function clearWorkflowCache(): void {
  storeVersion += 1
}

/** Returns a preset's workflow. Rejects with a message for the user. */
export function readPresetWorkflow(listed: LivePresetSummary): Promise<PackagedPreset> {
  return workflowCache.get(livePresetRuntimeKey(listed), `${storeVersion}`, async () => {
    const { livePresetId, packageId } = listed
    const answer = await apiService.officialLivePresetWorkflow({ livePresetId, packageId })
    const workflow = answer.success ? packagedWorkflow(answer.workflow) : null
    const isEmpty = !workflow || workflow.steps.length + workflow.audios.length === 0
    if (answer.success && !isEmpty) return { workflow, preset: answer.livePreset ?? listed }
    throw new Error((!answer.success && reasonOf(answer)) || i18n.t('livePresets.workflowReadFailed'))
  })
}

import { Remembered } from '../../../../../shared/async/remembered.ts'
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

/** Reading one takes a process of its own: each is read once, if possible before the click. */
const known = new Remembered<PackagedPreset>()
let storeVersion = 0

/** Packages may have come, changed or gone. */
export function forgetPresetWorkflows(): void {
  storeVersion += 1
}

/** Rejects with a reason for people. */
export function readPresetWorkflow(listed: LivePresetSummary): Promise<PackagedPreset> {
  return known.get(livePresetRuntimeKey(listed), `${storeVersion}`, async () => {
    const { livePresetId, packageId } = listed
    const answer = await apiService.officialLivePresetWorkflow({ livePresetId, packageId })
    const workflow = answer.success ? packagedWorkflow(answer.workflow) : null
    const isEmpty = !workflow || workflow.steps.length + workflow.audios.length === 0
    if (answer.success && !isEmpty) return { workflow, preset: answer.livePreset ?? listed }
    throw new Error((!answer.success && reasonOf(answer)) || i18n.t('livePresets.workflowReadFailed'))
  })
}

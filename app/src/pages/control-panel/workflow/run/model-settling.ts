/*
 * Holds a run after a model switch until the panel knows the new model, then applies pending
 * settings to it if the run's steps need them.
 */
import { isPending } from '../../live/reload-status-rules.ts'
import { needsApplyFor } from './reload-need.ts'
import type { ScriptRun } from './script-run.ts'
import { isLastModel } from './tab-operations.ts'

/** Later steps need the new model's own keys. What it then lacks of the panel's settings is loaded into it. */
export async function settleAfterModelSwitch(run: ScriptRun, modelId: string): Promise<void> {
  if (run.isOver || !isLastModel(modelId)) return
  const { cp } = run
  const options = { timeoutMs: 15_000, notifyTabs: true, refreshConfigStatus: true, reason: 'workflow-model-switch' }
  await cp.waitForModelContext(modelId, options)
  // The wait above may take long, so the run can be over by now. The status is read only after it,
  // to describe the new model.
  if (run.isOver) return
  const statusBefore = cp.getModelConfigReloadState()
  if (!isPending(statusBefore) || !needsApplyFor(run.steps, statusBefore)) return
  const result = await cp.applyUnifiedModelConfigReload({
    reloadWait: 4.5,
    rerenderShell: true,
    rerenderActiveTab: false,
    notifyTabs: true,
    reason: 'workflow-model-switch-config-apply',
    statusBefore,
  })
  // A failed apply is only logged, and the run goes on.
  if (!result.success) console.warn('[Workflow] model config apply after the switch failed:', result.error)
}

import { waitFor } from '../../../shared/async/exact-wait.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { isVtsClosed } from '../services/late-answer.ts'
import { isLastModel, operationFor } from './operations.ts'
import { scriptNeedsCachedModelConfigApply } from './reload-need.ts'
import type { Show } from './show.ts'
import { failureText, hasFailed, isAutomaticOverlayOff } from './step-failure.ts'
import { delaysOf, resourceOf, strategyFor, targetIdOf } from './strategies.ts'
import { warnOfVts } from './vts-warning.ts'

/** Runs one step with its delays and gives the answer of its tab. What has no target any more is passed over. */
export async function executeStep(show: Show, step: PlayableStep): Promise<unknown> {
  const { panel, signal } = show
  if (step.type === 'wait') return show.follow(step, waitFor(holdOf(step), signal))
  if (step.type === 'manual') return show.follow(step, show.waitForUser(step))
  const resource = resourceOf(panel, step)
  const operation = operationFor(panel, step, resource)
  if (!operation) return undefined
  const strategy = strategyFor(panel, step, resource)
  const delays = delaysOf(step, strategy)

  await waitFor(delays.before, signal)
  if (show.isOver) return undefined
  const work = operation.run({ panel, step, id: targetIdOf(step), isOver: () => show.isOver })
  const result = await show.follow(step, work, operation.holdsStage)
  if (strategy?.action === 'triggerHotkey' && hasFailed(result)) tellOfFailedKey(show, step, result)
  await waitFor(delays.after, signal)
  if (strategy?.action === 'switchModel' && !hasFailed(result)) await settleAfterModelSwitch(show, targetIdOf(step))
  return result
}

/** Nothing else may run beside it, and nothing goes on after its failure. */
export async function passBarrier(show: Show, step: PlayableStep): Promise<void> {
  const result = await executeStep(show, step)
  if (!hasFailed(result)) return
  // Lighting goes with VTube Studio. The music plays on, and a loop brings the rest back when VTube Studio is there again
  if (isAutomaticOverlayOff(step) && (await isVtsClosed())) return
  if (!show.isOver) show.fail(step, result)
}

/** Milliseconds that a wait takes. */
export function holdOf({ waitDuration, delay }: PlayableStep): number {
  return 1000 * (waitDuration || delay || 0)
}

/** Keys have no tab that would tell of it. */
function tellOfFailedKey(show: Show, step: PlayableStep, result: unknown): void {
  if (show.hasToldOfKey || show.isOver) return
  show.hasToldOfKey = true
  warnOfVts(failureText(step, result))
}

/** Later steps need the new model's own keys. What it then lacks of the panel's settings is loaded into it. */
async function settleAfterModelSwitch({ panel, script, signal }: Show, modelId: string): Promise<void> {
  if (signal.aborted || !isLastModel(modelId)) return
  const options = { timeoutMs: 15_000, notifyTabs: true, refreshConfigStatus: true, reason: 'workflow-model-switch' }
  await panel.waitForModelContext(modelId, options)
  const statusBefore = panel.getModelConfigReloadState()
  if (signal.aborted || !scriptNeedsCachedModelConfigApply(script.steps, statusBefore)) return
  const reason = 'workflow-model-switch-config-apply'
  const result = await panel.applyUnifiedModelConfigReload({ reason, statusBefore })
  if (!result.success) console.warn('[Workflow] model config apply after the switch failed:', result.error)
}

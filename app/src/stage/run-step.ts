import { waitFor } from '../../../shared/async/exact-wait.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { failure, isConnectionLost, isNobodyOnStage, type Result } from '../../../shared/results.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { isVtsClosed } from '../services/late-answer.ts'
import { showWarning } from '../utils/toast.ts'
import { isLastModel, operationFor } from './operations.ts'
import { scriptNeedsCachedModelConfigApply } from './reload-need.ts'
import type { Show } from './show.ts'
import { failureText, hasFailed, isAutomaticOverlayOff } from './step-failure.ts'
import { delaysOf, isNotLoaded, resourceOf, strategyFor, targetIdOf } from './strategies.ts'
import { warnOfVts } from './vts-warning.ts'

/**
 * Runs one step with its delays and returns the answer of its tab. Skips steps whose target is gone. Expressions of a
 * model that is still loading wait for it.
 */
export async function executeStep(show: Show, step: PlayableStep): Promise<unknown> {
  if (step.moduleId === 'expressions' && !resourceOf(show.panel, step)) {
    await untilListed(show, step)
    if (show.isOver) return undefined
  }
  const work = runStep(show, step)
  if (strategyFor(show.panel, step)?.action === 'switchModel') show.modelSwitch = Promise.allSettled([work])
  return work
}

/** Resolves when the expression is listed, or when no model is loading any more. */
async function untilListed(show: Show, step: PlayableStep): Promise<void> {
  // The step that loads the model may be the next one, at the same time
  await delay(0)
  let isLoading = true
  const loading = show.modelSwitch.then(() => (isLoading = false))
  // The step of the model goes on for seconds after its hotkeys are there
  while (isLoading && !show.isOver && !resourceOf(show.panel, step)) await Promise.race([loading, delay(50)])
}

async function runStep(show: Show, step: PlayableStep): Promise<unknown> {
  const { panel, signal, expressions, outcomes } = show
  if (step.type === 'wait') return show.follow(step, waitFor(waitMsOf(step), signal))
  if (step.type === 'manual') return show.follow(step, show.waitForUser(step))
  const resource = resourceOf(panel, step)
  const operation = operationFor(panel, step, resource)
  if (!operation) {
    if (isNotLoaded(panel, step.moduleId)) outcomes.countUnlisted()
    return undefined
  }
  const strategy = strategyFor(panel, step, resource)
  const delays = delaysOf(step, strategy)

  await waitFor(delays.before, signal)
  if (show.isOver) return undefined
  const work = operation.run({ panel, step, id: targetIdOf(step), expressions, isOver: () => show.isOver })
  const isBarrier = strategy?.apiBarrier === true
  const result = await show.follow(step, work, operation.holdsStage).catch(error => {
    noteOutcome(show, isBarrier, failure(error))
    throw error
  })
  if (!isAutomaticOverlayOff(step)) noteOutcome(show, isBarrier, result)
  if (strategy?.action === 'triggerHotkey' && hasFailed(result)) showHotkeyFailure(show, step, result)
  await waitFor(delays.after, signal)
  if (strategy?.action === 'switchModel' && !hasFailed(result)) await settleAfterModelSwitch(show, targetIdOf(step))
  return result
}

/** Counts the result of a step, but not a failure that ends the show or comes after its end. */
function noteOutcome({ isOver, outcomes }: Show, isBarrier: boolean, result: unknown): void {
  if (!hasFailed(result) || !(isBarrier || isOver)) outcomes.note(result)
}

/** Runs a step that must run alone, and ends the show if the step fails. */
export async function passBarrier(show: Show, step: PlayableStep): Promise<void> {
  const result = await executeStep(show, step)
  if (!hasFailed(result)) return
  // Without VTube Studio there is no lighting to turn off. The music goes on, and a loop repeats the steps once VTube
  // Studio runs again
  if (isAutomaticOverlayOff(step) && (await isVtsClosed())) return
  if (!show.isOver) show.fail(step, result)
}

/** Milliseconds that a wait step takes. */
export function waitMsOf({ waitDuration, delay }: PlayableStep): number {
  return 1000 * (waitDuration || delay || 0)
}

/** Shows why a hotkey failed, once per show. The other tabs show their own messages. */
function showHotkeyFailure(show: Show, step: PlayableStep, result: unknown): void {
  if (show.hasShownHotkeyFailure || show.isOver) return
  show.hasShownHotkeyFailure = true
  const isUnavailable = isConnectionLost(result as Result) || isNobodyOnStage(result as Result)
  const showMessage = isUnavailable ? warnOfVts : showWarning
  showMessage(failureText(step, result))
}

/**
 * Waits for the new model's hotkeys, then reloads the model if the next steps need settings that aren't applied yet.
 * Never restarts VTube Studio.
 */
async function settleAfterModelSwitch({ panel, script, signal, expressions }: Show, modelId: string): Promise<void> {
  if (signal.aborted || !isLastModel(modelId)) return
  const options = { timeoutMs: 15_000, notifyTabs: true, refreshConfigStatus: true, reason: 'workflow-model-switch' }
  await panel.waitForModelContext(modelId, options)
  expressions.readCurrent()
  const statusBefore = panel.getModelConfigReloadState()
  if (signal.aborted || !scriptNeedsCachedModelConfigApply(script.steps, statusBefore)) return
  // In the middle of a show, only a step that needs a restart may cause it, and asks the user first
  if (statusBefore.needsRestart) return
  const reason = 'workflow-model-switch-config-apply'
  const result = await panel.applyUnifiedModelConfigReload({ reason, statusBefore })
  if (!result.success) console.warn('[Workflow] model config apply after the switch failed:', result.error)
}

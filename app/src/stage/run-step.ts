import { waitFor } from '../../../shared/async/exact-wait.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { failure, isConnectionLost, isNobodyOnStage, type Result } from '../../../shared/results.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { isVtsClosed } from '../services/late-answer.ts'
import { showWarning } from '../utils/toast.ts'
import { isLastModel, operationFor } from './operations.ts'
import { scriptNeedsCachedModelConfigApply } from './reload-need.ts'
import type { ModelSwitch, Show } from './show.ts'
import { failureText, hasFailed, isAutomaticOverlayOff } from './step-failure.ts'
import { delaysOf, isNotLoaded, resourceOf, strategyFor, targetIdOf } from './strategies.ts'
import { warnOfVts } from './vts-warning.ts'

/**
 * Runs one step with its delays and returns the answer of its tab. Skips steps whose target is gone. Expressions wait
 * for the model that the show is loading.
 */
export async function executeStep(show: Show, step: PlayableStep): Promise<unknown> {
  if (step.moduleId === 'expressions') await untilModelIsReady(show)
  if (show.isOver) return undefined
  const work = runStep(show, step)
  if (strategyFor(show.panel, step)?.action === 'switchModel') {
    show.modelSwitch = { modelId: targetIdOf(step), end: Promise.allSettled([work]), isReloading: false }
  }
  return work
}

/** Resolves when the hotkeys of the newest model are there, or when its step has ended without them. */
async function untilModelIsReady(show: Show): Promise<void> {
  let loading: ModelSwitch | null
  do {
    loading = show.modelSwitch
    if (loading) await untilReady(show, loading)
    // Another model may have been requested meanwhile
  } while (loading !== show.modelSwitch && !show.isOver)
}

async function untilReady({ panel, signal }: Show, loading: ModelSwitch): Promise<void> {
  let hasEnded = false
  const end = loading.end.then(() => (hasEnded = true))
  const isReady = () => !loading.isReloading && panel.modelInfo?.modelID === loading.modelId
  // The step goes on for seconds after the hotkeys are there
  while (!hasEnded && !signal.aborted && !isReady()) await Promise.race([end, delay(50)])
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
async function settleAfterModelSwitch(show: Show, modelId: string): Promise<void> {
  const { panel, script, signal, modelSwitch } = show
  if (signal.aborted || !isLastModel(modelId)) return
  const options = { timeoutMs: 15_000, notifyTabs: true, refreshConfigStatus: true, reason: 'workflow-model-switch' }
  await panel.waitForModelContext(modelId, options)
  const statusBefore = panel.getModelConfigReloadState()
  if (signal.aborted || !scriptNeedsCachedModelConfigApply(script.steps, statusBefore)) return
  // In the middle of a show, only a step that needs a restart may cause it, and asks the user first
  if (statusBefore.needsRestart) return
  const reason = 'workflow-model-switch-config-apply'
  if (modelSwitch) modelSwitch.isReloading = true
  const result = await panel.applyUnifiedModelConfigReload({ reason, statusBefore })
  if (!result.success) console.warn('[Workflow] model config apply after the switch failed:', result.error)
}

import { waitFor } from '../../../shared/async/exact-wait.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { recordOf } from '../../../shared/records.ts'
import { failure, isConnectionLost, isNobodyOnStage, type Result } from '../../../shared/results.ts'
import type { ModelConfigApplyOptions } from '../pages/control-panel/reload-status.ts'
import type { PlayableStep, WorkflowScript, WorkflowStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { isVtsClosed } from '../services/late-answer.ts'
import { showWarning } from '../utils/toast.ts'
import { isLastModel, operationFor } from './operations.ts'
import { scriptNeedsCachedModelConfigApply } from './reload-need.ts'
import type { ModelSwitch, Show } from './show.ts'
import { failureText, hasFailed, isAutomaticOverlayOff } from './step-failure.ts'
import { delaysOf, isNotLoaded, resourceOf, strategyFor, targetIdOf } from './strategies.ts'
import { warnOfVts } from './vts-warning.ts'

/**
 * Runs one step with its delays and returns the answer of its tab. Skips steps whose target is gone. Expressions and
 * item scenes wait for the model that the show is loading.
 */
export async function executeStep(show: Show, step: PlayableStep): Promise<unknown> {
  if (step.moduleId === 'expressions' || step.type === 'itemScene') await untilModelIsReady(show)
  if (show.isOver) return undefined
  const work = runStep(show, step)
  if (strategyFor(show.panel, step)?.action === 'switchModel') followModelSwitch(show, step, work)
  return work
}

function followModelSwitch(show: Show, step: PlayableStep, work: Promise<unknown>): void {
  const end = Promise.allSettled([work]).then(() => {
    if (show.modelSwitch === modelSwitch) show.modelSwitch = null
  })
  const modelSwitch: ModelSwitch = { step, end }
  show.modelSwitch = modelSwitch
}

/** Resolves when the newest model has all hotkeys that the show needs, or when its step has ended without them. */
async function untilModelIsReady(show: Show): Promise<void> {
  let loading: ModelSwitch | null
  do {
    loading = show.modelSwitch
    if (loading) await untilReady(show, loading)
    // Another model may have been requested meanwhile
  } while (loading !== show.modelSwitch && !show.isOver)
}

async function untilReady(show: Show, modelSwitch: ModelSwitch): Promise<void> {
  const { panel, signal } = show
  const { step, end } = modelSwitch
  const modelId = targetIdOf(step)
  let hasEnded = false
  const ending = end.then(() => (hasEnded = true))
  // The step goes on for seconds after the hotkeys are there
  while (!hasEnded && !signal.aborted && panel.modelInfo?.modelID !== modelId) await Promise.race([ending, delay(50)])
  // A reload removes what is shown before it
  if (!hasEnded && !signal.aborted && (await reloadOf(show, modelSwitch))) await end
}

async function runStep(show: Show, step: PlayableStep): Promise<unknown> {
  const { panel, signal, expressions, outcomes } = show
  const { keptItems } = show.kept
  if (step.type === 'wait') return show.follow(step, waitFor(waitMsOf(step), signal))
  if (step.type === 'manual') return show.follow(step, show.waitForUser(step))
  const resource = resourceOf(panel, step)
  const operation = operationFor(panel, step, resource)
  if (!operation) {
    outcomes.countWithoutTarget(!isNotLoaded(panel, step.moduleId))
    return undefined
  }
  const strategy = strategyFor(panel, step, resource)
  const delays = delaysOf(step, strategy)

  await waitFor(delays.before, signal)
  if (show.isOver) return undefined
  const work = operation.run({ panel, step, id: targetIdOf(step), expressions, keptItems, isOver: () => show.isOver })
  const isBarrier = strategy?.apiBarrier === true
  const result = await show.follow(step, work, operation.holdsStage).catch(error => {
    noteOutcome(show, isBarrier, failure(error))
    throw error
  })
  if (!isAutomaticOverlayOff(step)) noteOutcome(show, isBarrier, result)
  if (strategy?.action === 'triggerHotkey' && hasFailed(result)) showHotkeyFailure(show, step, result)
  const isModelLoaded = strategy?.action === 'switchModel' && !hasFailed(result)
  if (isModelLoaded) expressions.endRestored()
  await waitFor(delays.after, signal)
  if (isModelLoaded) await settleAfterModelSwitch(show, targetIdOf(step))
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
  const isClosed = await isVtsClosed()
  if (show.isOver) return
  // Without VTube Studio, lighting is skipped like all other steps. The music goes on, and a loop repeats the steps once
  // VTube Studio runs again
  if (!isClosed) show.fail(step, result)
  else if (!isAutomaticOverlayOff(step)) show.outcomes.countUnanswered()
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

/** Waits for the new model's hotkeys, then reloads the model if the show needs settings that aren't applied yet. */
async function settleAfterModelSwitch(show: Show, modelId: string): Promise<void> {
  const { panel, signal, modelSwitch } = show
  if (signal.aborted || !isLastModel(modelId)) return
  await panel.waitForModelContext(modelId, { timeoutMs: 15_000, notifyTabs: true, reason: 'workflow-model-switch' })
  const reload = modelSwitch && !signal.aborted && (await reloadOf(show, modelSwitch))
  if (!reload || signal.aborted) return
  const result = await panel.applyUnifiedModelConfigReload(reload)
  if (!result.success) console.warn('[Workflow] model config apply after the switch failed:', result.error)
}

/** Returns how to reload the new model, once its hotkeys are there. Null if the show needs no reload. */
function reloadOf(show: Show, modelSwitch: ModelSwitch): Promise<ModelConfigApplyOptions | null> {
  modelSwitch.reload ??= findReload(show, modelSwitch.step)
  return modelSwitch.reload
}

async function findReload({ panel, script }: Show, step: PlayableStep): Promise<ModelConfigApplyOptions | null> {
  const scene = sceneAfter(script, step)
  // One reload for everything: the hotkey for item scenes, and changes that the model hasn't loaded yet
  const payloadPatch = scene && {
    ensure_item_scene_runtime: true,
    item_scene_config: recordOf(scene.params.itemSceneConfig),
  }
  const payload = { ...panel._buildModelConfigReloadPayload(), ...payloadPatch }
  const statusBefore = await panel.refreshModelConfigReloadState({ notifyTabs: true, payload })
  const { success, needsRestart, domains } = statusBefore
  // In the middle of a show, only a step that needs a restart may cause it, and asks the user first
  if (!success || needsRestart) return null
  const isNeeded =
    domains.itemSceneRuntime?.needsReload || scriptNeedsCachedModelConfigApply(script.steps, statusBefore)
  return isNeeded ? { reason: 'workflow-model-switch-config-apply', statusBefore, payloadPatch } : null
}

/** Returns the first item scene that is played after another step. */
function sceneAfter({ steps, meta }: WorkflowScript, { id }: PlayableStep): WorkflowStep | undefined {
  // Start times of the steps that are played count from the playhead
  const startMs = meta.loopPlayback ? 0 : (steps.find(step => step.id === id)?.startMs ?? 0)
  return steps.find(step => step.enabled && step.type === 'itemScene' && step.startMs >= startMs)
}

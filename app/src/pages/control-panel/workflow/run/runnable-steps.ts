import { recordOf } from '../../../../../../shared/records.ts'
import { resourceOf, strategyFor } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import { needsModelReload } from '../../resource.ts'
import { normalizedStep } from '../normalize.ts'
import { arrangement } from '../step-types.ts'
import { stepLength, timelineEndMs } from '../timeline-model.ts'
import type { PlayableStep, WorkflowScript, WorkflowStep } from '../workflow-records.ts'

/** Maximum number of steps in a run. Beyond it, each further looping step repeats only once. */
const maxSteps = 500

export interface RunStart {
  /** True when the lighting of the last run is still on and has to be turned off. */
  readonly turnsOffLighting: boolean
  /** Steps before this time still have their effect from the last run. */
  readonly inEffectUntilMs: number
}

/**
 * Returns the enabled steps with start times counted from the playhead. Steps that aren't played from there are
 * `isPast`. A wait at the end lets the music finish.
 */
export function runnableSteps(
  panel: Panel,
  script: WorkflowScript,
  playheadMs: number,
  { turnsOffLighting, inEffectUntilMs }: RunStart,
): readonly PlayableStep[] {
  const endMs = timelineEndMs(script)
  const entries = withRepeats(
    script.steps.map(step => normalizeRuntimeStep(panel, step)),
    Math.max(endMs, playheadMs),
  )
  if (turnsOffLighting) entries.push(lightingOff(script))
  if (endMs > playheadMs) entries.push(tailWait(endMs))
  const isInEffect = (step: WorkflowStep) =>
    step.startMs < Math.min(inEffectUntilMs, playheadMs) && isStillThere(panel, step)
  return entries
    .filter(({ enabled }) => enabled)
    .map(step => ({
      ...step,
      startMs: step.startMs - playheadMs,
      isPast: !isAhead(step, playheadMs) || isInEffect(step),
    }))
}

/** Adds the repetitions of the steps up to `untilMs`, each behind its step. */
export function withRepeats(steps: readonly WorkflowStep[], untilMs: number): WorkflowStep[] {
  const entries: WorkflowStep[] = []
  for (const step of steps) {
    entries.push(step)
    for (const repeat of repeatsOf(step, untilMs, maxSteps - entries.length)) entries.push(repeat)
  }
  return entries
}

/** True for steps after the playhead, and for steps under the playhead, which start at once. */
function isAhead(step: WorkflowStep, playheadMs: number): boolean {
  return step.startMs >= playheadMs || step.startMs + stepLength(step) > playheadMs
}

/**
 * True when the step's item is still shown, which would be loaded twice, or when the step has no lasting effect, like an
 * animation. Expressions that stay on are compared with VTube Studio when the step runs.
 */
function isStillThere(panel: Panel, step: WorkflowStep): boolean {
  if (step.moduleId !== 'expressions' && step.moduleId !== 'items') return false
  const { type, loadedCount } = recordOf(resourceOf(panel, step)?.raw)
  return loadedCount !== 0 && type !== 'ToggleExpression' && step.type !== 'expressionFolder'
}

/** Yields the repetitions of a step: one at its end, and for a loop one after each length until `untilMs`. */
function* repeatsOf(step: WorkflowStep, untilMs: number, maxRepeats: number): Generator<WorkflowStep> {
  if (!step.enabled || step.type === 'wait' || step.type === 'manual') return
  const length = stepLength(step)
  const end = step.startMs + length
  if (step.retriggerAtEnd) yield { ...step, startMs: end, _runtimeDuplicate: 'end' }
  if (!step.loopTrigger) return
  let remaining = step.retriggerAtEnd ? maxRepeats - 1 : maxRepeats
  for (let startMs = step.retriggerAtEnd ? end + length : end; startMs <= untilMs; startMs += length) {
    yield { ...step, startMs, _runtimeDuplicate: 'loop' }
    remaining -= 1
    if (remaining < 0) return
  }
}

/** Returns the step with the reload and delays that it needs now. Those that are stored with it may be out of date. */
function normalizeRuntimeStep(panel: Panel, step: WorkflowStep): WorkflowStep {
  const resource = resourceOf(panel, step, step.targetType || step.type)
  const strategy = strategyFor(panel, step, resource)
  if (!needsModelReload(resource) && !needsModelReload(strategy)) {
    return { ...step, requireReload: false, preDelayMs: 0, postDelayMs: 0 }
  }
  return {
    ...step,
    requireReload: true,
    preDelayMs: step.preDelayMs || strategy?.preflightDelay || 0,
    postDelayMs: step.postDelayMs || strategy?.postExecuteDelay || 0,
  }
}

/** Returns a step that turns off the lighting of the last run, after all other steps have started. */
function lightingOff({ steps }: WorkflowScript): WorkflowStep {
  const off = normalizedStep({
    id: '__runtime_cleanup_color_overlay',
    type: 'co_light',
    moduleId: 'postfx',
    targetId: 'builtin_off',
    targetName: '关闭屏幕光源着色',
    startMs: steps.reduce((latest, { enabled, startMs }) => Math.max(latest, enabled ? startMs : 0), 0),
    meta: { runtimeCleanupColorOverlay: true },
  })
  return { ...off, durationMs: 1 }
}

function tailWait(startMs: number): WorkflowStep {
  const wait = { id: '__timeline_tail_wait', type: 'wait', moduleId: arrangement.id, targetName: '时间轴结尾' }
  return { ...normalizedStep({ ...wait, startMs }), durationMs: 1 }
}

import type { WorkflowCatalog } from '../catalog.ts'
import type { PlayableStep, WorkflowScript } from '../records.ts'
import { stepLength, WorkflowTimelineModel } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import { isAutomaticOverlayOff } from './clear-stage.ts'
import type { PlayableScript } from './script-run.ts'
import { resourceOf, strategyFor } from './strategies.ts'

/** Beyond it, each further looping step repeats only once. */
const mostEntries = 500

/** What is left of the timeline from the playhead on, as the executor plays it: its times begin at the playhead. */
export function runnableScript(catalog: WorkflowCatalog, script: WorkflowScript, playheadMs: number): PlayableScript {
  const horizon = Math.max(WorkflowTimelineModel.timelineEndMs(script), playheadMs)
  const entries: PlayableStep[] = []
  for (const step of script.steps) {
    const live = liveStep(catalog, step)
    entries.push(live)
    for (const repeat of repeatsOf(live, horizon, mostEntries - entries.length)) entries.push(repeat)
  }
  const steps = entries
    .filter(step => step.enabled !== false && isAhead(step, playheadMs))
    .map(step => ({ ...step, startMs: Math.max(0, startOf(step) - playheadMs) }))
  return { steps }
}

/** Steps that run at the playhead already start at once. */
function isAhead(step: PlayableStep, playheadMs: number): boolean {
  return startOf(step) >= playheadMs || startOf(step) + lengthOf(step) > playheadMs
}

/** The further times at which a step fires: at its end, or after each of its lengths. */
function* repeatsOf(step: PlayableStep, horizon: number, room: number): Generator<PlayableStep> {
  if (step.enabled === false || step.type === 'wait' || step.type === 'manual') return
  const length = lengthOf(step)
  const end = startOf(step) + length
  if (step.retriggerAtEnd) yield { ...step, startMs: end, _runtimeDuplicate: 'end' }
  if (!step.loopTrigger) return
  let left = step.retriggerAtEnd ? room - 1 : room
  for (let startMs = step.retriggerAtEnd ? end + length : end; startMs <= horizon; startMs += length) {
    yield { ...step, startMs, _runtimeDuplicate: 'loop' }
    left -= 1
    if (left < 0) return
  }
}

function startOf({ startMs }: PlayableStep): number {
  return lengthOr(startMs)
}

function lengthOf({ durationMs = 0 }: PlayableStep): number {
  return Math.max(1, stepLength({ durationMs }))
}

/** What the step needs now; the flags that were stored with it may be out of date. */
function liveStep(catalog: WorkflowCatalog, step: PlayableStep): PlayableStep {
  // Off needs nothing of the model, and its pause would be silence between the rounds of a loop
  if (isAutomaticOverlayOff(step)) return step
  const resource = resourceOf(catalog, { ...step, type: step.targetType || step.type })
  const strategy = strategyFor(catalog, step, resource)
  const requireReload = Boolean(resource?.requiresReload || strategy?.requiresReload)
  const delay = (own: unknown, asked: unknown) => (requireReload ? lengthOr(own) || lengthOr(asked) : 0)
  return {
    ...step,
    requireReload,
    preDelayMs: delay(step.preDelayMs, strategy?.preflightDelay),
    postDelayMs: delay(step.postDelayMs, strategy?.postExecuteDelay),
  }
}

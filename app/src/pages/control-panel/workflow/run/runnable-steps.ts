import { recordOf } from '../../../../../../shared/records.ts'
import { resourceOf, strategyFor } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import { normalizedStep } from '../normalize.ts'
import { arrangement } from '../step-types.ts'
import { stepLength, timelineEndMs } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'

/** Beyond it, each further looping step repeats only once. */
const mostEntries = 500

export interface Beginning {
  /** The lighting of the last show is still on. */
  readonly endsLighting: boolean
  /** The steps before this time have had their effect. */
  readonly broughtUntilMs: number
}

/** What is left of the timeline from the playhead on. Its times begin there, and a wait at its end lets music finish. */
export function runnableSteps(
  panel: Panel,
  script: WorkflowScript,
  playheadMs: number,
  { endsLighting, broughtUntilMs }: Beginning,
): readonly WorkflowStep[] {
  const endMs = timelineEndMs(script)
  const entries: WorkflowStep[] = []
  for (const step of script.steps) {
    const live = normalizeRuntimeStep(panel, step)
    entries.push(live)
    for (const repeat of repeatsOf(live, Math.max(endMs, playheadMs), mostEntries - entries.length))
      entries.push(repeat)
  }
  if (endsLighting) entries.push(lightingOff(script))
  if (endMs > playheadMs) entries.push(tailWait(endMs))
  return entries
    .filter(step => step.enabled && isAhead(step, playheadMs))
    .filter(step => step.startMs >= Math.min(broughtUntilMs, playheadMs) || !isStillThere(panel, step))
    .map(step => ({ ...step, startMs: Math.max(0, step.startMs - playheadMs) }))
}

/** Steps that run at the playhead already start at once. */
function isAhead(step: WorkflowStep, playheadMs: number): boolean {
  return step.startMs >= playheadMs || step.startMs + stepLength(step) > playheadMs
}

/** To run it once more would undo or double it. Its user may have taken it off by hand since. */
function isStillThere(panel: Panel, step: WorkflowStep): boolean {
  if (step.moduleId !== 'expressions' && step.moduleId !== 'items') return false
  const { type, active, loadedCount } = recordOf(resourceOf(panel, step)?.raw)
  return loadedCount !== 0 && (type !== 'ToggleExpression' || active === true)
}

/** The further times at which a step fires: at its end, or after each of its lengths. */
function* repeatsOf(step: WorkflowStep, horizon: number, room: number): Generator<WorkflowStep> {
  if (!step.enabled || step.type === 'wait' || step.type === 'manual') return
  const length = stepLength(step)
  const end = step.startMs + length
  if (step.retriggerAtEnd) yield { ...step, startMs: end, _runtimeDuplicate: 'end' }
  if (!step.loopTrigger) return
  let left = step.retriggerAtEnd ? room - 1 : room
  for (let startMs = step.retriggerAtEnd ? end + length : end; startMs <= horizon; startMs += length) {
    yield { ...step, startMs, _runtimeDuplicate: 'loop' }
    left -= 1
    if (left < 0) return
  }
}

/** What the step needs now; the flags that were stored with it may be out of date. */
function normalizeRuntimeStep(panel: Panel, step: WorkflowStep): WorkflowStep {
  const resource = resourceOf(panel, step, step.targetType || step.type)
  const strategy = strategyFor(panel, step, resource)
  if (!resource?.requiresReload && !strategy?.requiresReload) {
    return { ...step, requireReload: false, preDelayMs: 0, postDelayMs: 0 }
  }
  return {
    ...step,
    requireReload: true,
    preDelayMs: step.preDelayMs || strategy?.preflightDelay || 0,
    postDelayMs: step.postDelayMs || strategy?.postExecuteDelay || 0,
  }
}

/** Takes away what the last show has left, once all else of this one has begun. */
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

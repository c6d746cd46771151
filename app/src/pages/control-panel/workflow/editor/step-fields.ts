import { lengthOr, numberOr } from '../values.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import { shownName } from './step-display.ts'

/** The times of a step as the editor shows them, in seconds. */
export interface FieldValues {
  readonly name: string
  readonly wait: string
  readonly start: string
  readonly clip: string
}

export function startingValues(step: WorkflowStep): FieldValues {
  const { type, displayName, startMs, durationMs } = step
  return {
    name: shownName(type, displayName),
    wait: String(waitOf(step)),
    start: (startMs / 1000).toFixed(2),
    clip: (durationMs / 1000).toFixed(2),
  }
}

/** In seconds. Waits of earlier versions have it elsewhere. */
function waitOf({ type, waitDuration, delay, durationMs }: WorkflowStep): number {
  return type === 'wait' ? waitDuration || delay || durationMs / 1000 : waitDuration
}

/** The step with what the user has entered. An empty time counts as 0, and a disabled field is not there. */
export function editedStep(step: WorkflowStep, fields: FormData): WorkflowStep {
  const shown = startingValues(step)
  // Times are more exact than they are shown, so a field that was left alone changes nothing
  const secondsOf = (name: 'wait' | 'start' | 'clip', now: number) => {
    const text = fields.get(name)
    return text === null || text === shown[name] ? now : numberOr(text, now)
  }
  const name = String(fields.get('name') ?? '').trim()
  const isManual = step.type === 'manual'
  const waitDuration = isManual ? 0 : secondsOf('wait', waitOf(step))
  return {
    ...step,
    ...(name && name !== shown.name && { displayName: name, targetName: name }),
    waitDuration,
    delay: waitDuration,
    preDelayMs: isManual ? 0 : step.preDelayMs,
    startMs: lengthOr(Math.round(1000 * secondsOf('start', step.startMs / 1000))),
    durationMs: Math.max(50, Math.round(1000 * secondsOf('clip', step.durationMs / 1000))),
    laneId: String(fields.get('lane') ?? step.laneId),
    triggerMode: fields.get('trigger') === 'manual' ? 'manual' : 'auto',
    retriggerAtEnd: fields.has('retrigger'),
    loopTrigger: fields.has('loop'),
  }
}

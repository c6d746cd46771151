import { lengthOr, numberOr } from '../values.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import { shownName } from './step-display.ts'

/** Values of the step editor's fields. Times are in seconds. */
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

/** Returns the step's wait in seconds. Earlier versions stored it in `delay` or `durationMs`. */
function waitOf({ type, waitDuration, delay, durationMs }: WorkflowStep): number {
  return type === 'wait' ? waitDuration || delay || durationMs / 1000 : waitDuration
}

/** Returns the step with the user's input. An empty time counts as 0. The form has no values for disabled fields. */
export function editedStep(step: WorkflowStep, fields: FormData): WorkflowStep {
  const shown = startingValues(step)
  // Times are stored more exactly than they are shown, so an unchanged field keeps the stored time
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

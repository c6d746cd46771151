/*
 * Plays a script by the clock. The steps are sorted by start time, and the loop pauses until each
 * is due; ordinary ones are started without being awaited, while waits, manual steps and barriers
 * hold the loop itself. All start times count from one shared beginning, so moving that moves
 * whatever has not started yet.
 */
import type { PlayableStep } from '../records.ts'
import { lengthOr } from '../values.ts'
import { executeStep, holdOf, passBarrier } from './execute-step.ts'
import { RunningSteps } from './running-steps.ts'
import type { ScriptRun } from './script-run.ts'
import { isApiBarrier } from './strategies.ts'

/** Starts each step at its time, whatever else still runs. */
export async function playTimeline(run: ScriptRun): Promise<void> {
  const running = new RunningSteps()
  let begin = performance.now()
  for (const { step, startMs, isBarrier } of inTimeOrder(run)) {
    // Measured from the shared beginning, not from the step before, so delays don't add up. An
    // overdue step gives a negative number and starts at once.
    const early = begin + startMs - performance.now()
    if (early > 0) await run.pause('delay', early, step)
    if (isBarrier) await running.settled()
    // The run may have ended during the pause or while the running steps settled.
    if (run.isOver) break

    if (step.type === 'wait') await run.pause('delay', holdOf(step) || lengthOr(step.durationMs), step)
    else if (step.type === 'manual') begin += await pausedTime(run, step)
    else if (isBarrier) await passBarrier(run, step)
    else running.add(executeStep(run, step))
  }
  await running.settled()
}

interface PlannedStep {
  readonly step: PlayableStep
  readonly startMs: number
  readonly isBarrier: boolean
}

/** At one moment, the steps that VTube Studio stops answering for come last. */
function inTimeOrder({ steps, catalog }: ScriptRun): readonly PlannedStep[] {
  return steps
    .map(step => ({ step, startMs: lengthOr(step.startMs), isBarrier: isApiBarrier(catalog, step) }))
    .sort((one, other) => one.startMs - other.startMs || Number(one.isBarrier) - Number(other.isBarrier))
}

/** All later steps wait as long as the user did. */
async function pausedTime(run: ScriptRun, step: PlayableStep): Promise<number> {
  const pausedAt = performance.now()
  await executeStep(run, step)
  const pausedMs = performance.now() - pausedAt
  if (!run.isOver) run.hooks.onResume?.('manual', pausedMs, step)
  return pausedMs
}

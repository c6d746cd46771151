import { waitUntil } from '../../../shared/async/exact-wait.ts'
import type { Panel } from '../pages/control-panel/panel.ts'
import type { WorkflowExecutionStrategy } from '../pages/control-panel/resource.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { executeStep, passBarrier, waitMsOf } from './run-step.ts'
import type { Show } from './show.ts'
import { delaysOf, resourceOf, strategyFor } from './strategies.ts'

/** How long before an expression step VTube Studio is asked for the current expressions. */
const lookAheadMs = 200

/** Starts each step at its time, even if earlier steps are still running. */
export async function runTimeline(show: Show, steps: readonly PlayableStep[]): Promise<void> {
  // Sorting a long workflow takes milliseconds, and the music has started already
  let begin = performance.now()
  const running = new RunningSteps()
  const timeline = inTimeOrder(show.panel, steps)
  show.expressions.startRound(timeline)
  for (const step of timeline) {
    if (step.isPast) continue
    const { startMs = 0 } = step
    const isBarrier = isBarrierStep(show.panel, step)
    if (step.moduleId === 'expressions') {
      begin += await waitIgnoringSleep(show, begin + startMs - lookAheadMs)
      show.expressions.read()
    }
    begin += await waitIgnoringSleep(show, begin + startMs)
    if (isBarrier) await running.settled()
    if (show.isOver) break
    show.expressions.begin(step)
    if (step.type === 'wait') {
      begin += await waitIgnoringSleep(show, performance.now() + (waitMsOf(step) || step.durationMs || 0))
    } else if (step.type === 'manual') {
      // All later steps are delayed by the time that the user takes
      const pausedAt = performance.now()
      await executeStep(show, step)
      begin += performance.now() - pausedAt
    } else if (isBarrier) await passBarrier(show, step)
    else running.add(executeStep(show, step))
  }
  await running.settled()
}

/** If a wait ends later than this, the computer was asleep. */
const minSleepMs = 5000

/**
 * Waits until a moment and returns how long the computer slept meanwhile. Steps, playhead and music continue where they
 * were, since VTube Studio would refuse many of the missed steps if they all came at once.
 */
async function waitIgnoringSleep(show: Show, moment: number): Promise<number> {
  let sleptMs = 0
  for (let now = performance.now(); now < moment + sleptMs && !show.isOver; now = performance.now()) {
    const nextCheck = Math.min(now + 1000, moment + sleptMs)
    await waitUntil(nextCheck, show.signal)
    const lateMs = performance.now() - nextCheck
    if (lateMs < minSleepMs || show.isOver) continue
    sleptMs += lateMs
    show.goBack(lateMs)
  }
  return sleptMs
}

/**
 * Sorts the enabled steps by their start. Of steps with the same start, models come first, since the expressions beside
 * them are theirs, and barriers last, because VTube Studio doesn't answer while they run.
 */
export function inTimeOrder<Step extends PlayableStep>(panel: Panel, steps: readonly Step[]): readonly Step[] {
  const rank = (step: Step) => (isBarrierStep(panel, step) ? 2 : step.moduleId === 'models' ? 0 : 1)
  return steps
    .filter(isEnabled)
    .map(step => ({ step, startMs: step.startMs ?? 0, rank: rank(step) }))
    .sort((one, other) => one.startMs - other.startMs || one.rank - other.rank)
    .map(({ step }) => step)
}

function isBarrierStep(panel: Panel, step: PlayableStep): boolean {
  return strategyFor(panel, step)?.apiBarrier === true
}

/** Plays steps that have no times: one phase after the other, and the steps of a phase together. */
export async function playPhases(show: Show, steps: readonly PlayableStep[]): Promise<void> {
  let remaining = steps.filter(isEnabled)
  while (remaining.length > 0 && !show.isOver) {
    const phase = nextPhase(remaining.map(step => phaseStep(show, step)))
    remaining = remaining.slice(phase.length)
    const [first] = phase
    if (phase.length === 1 && first?.isBarrier) await runAlone(show, first)
    else await runTogether(show, phase)
  }
}

function isEnabled({ enabled }: PlayableStep): boolean {
  return enabled !== false
}

interface PhaseStep {
  readonly step: PlayableStep
  readonly strategy: WorkflowExecutionStrategy | null
  readonly isBoundary: boolean
  /** Runs alone. */
  readonly isBarrier: boolean
}

function phaseStep({ panel }: Show, step: PlayableStep): PhaseStep {
  const strategy = strategyFor(panel, step, resourceOf(panel, step))
  const { before, after } = delaysOf(step, strategy)
  const { type, moduleId } = step
  const isBoundary = type === 'wait' || type === 'manual' || type === 'model' || moduleId === 'models'
  return { step, strategy, isBoundary, isBarrier: isBoundary || Boolean(strategy?.apiBarrier) || before + after > 0 }
}

/**
 * Returns the steps up to the next barrier. If the first step can wait for the end of its phase, the phase goes on to
 * the next boundary.
 */
function nextPhase(steps: readonly PhaseStep[]): readonly PhaseStep[] {
  const [first, ...others] = steps
  if (!first) return []
  if (first.isBarrier && !first.strategy?.deferToPhaseEnd) return [first]
  const end = others.findIndex(other => (first.isBarrier ? other.isBoundary : other.isBarrier))
  return end < 0 ? steps : steps.slice(0, end + 1)
}

async function runAlone(show: Show, { step, strategy }: PhaseStep): Promise<void> {
  if (strategy?.apiBarrier) await passBarrier(show, step)
  else await executeStep(show, step)
}

async function runTogether(show: Show, steps: readonly PhaseStep[]): Promise<void> {
  const chosen = lastOfEachGroup(steps)
  const running = new RunningSteps()
  for (const { step, strategy } of chosen) if (!strategy?.deferToPhaseEnd) running.add(executeStep(show, step))
  await running.settled()
  for (const deferred of chosen) {
    if (show.isOver) return
    if (deferred.strategy?.deferToPhaseEnd) await runAlone(show, deferred)
  }
}

/** Of steps that exclude each other, keeps the last one, at the position of the first. */
function lastOfEachGroup(steps: readonly PhaseStep[]): readonly PhaseStep[] {
  const chosen = new Map<unknown, PhaseStep>()
  for (const step of steps) chosen.set(step.strategy?.exclusiveGroup || step, step)
  return [...chosen.values()]
}

/** Collects running steps, to wait for them later. An error in a step is only logged. */
class RunningSteps {
  #steps: Promise<unknown>[] = []

  add(step: Promise<unknown>): void {
    this.#steps.push(step.catch(error => console.error('[Workflow] step failed:', error)))
  }

  async settled(): Promise<void> {
    const steps = this.#steps
    this.#steps = []
    await Promise.all(steps)
  }
}

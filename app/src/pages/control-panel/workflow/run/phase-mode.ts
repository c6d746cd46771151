import type { WorkflowExecutionStrategy } from '../../resource.ts'
import type { PlayableStep } from '../records.ts'
import { executeStep, passBarrier } from './execute-step.ts'
import { RunningSteps } from './running-steps.ts'
import type { ScriptRun } from './script-run.ts'
import { delaysOf, strategyFor } from './strategies.ts'

/** Plays steps that have no times: one group after another, the steps of a group at once. */
export async function playPhases(run: ScriptRun): Promise<void> {
  let left = run.steps
  while (left.length > 0 && !run.isOver) {
    const phase = nextPhase(left.map(step => phaseStep(run, step)))
    left = left.slice(phase.length)
    const [first] = phase
    if (phase.length === 1 && first?.isBarrier) await runAlone(run, first)
    else await runTogether(run, phase)
  }
}

interface PhaseStep {
  readonly step: PlayableStep
  readonly strategy: WorkflowExecutionStrategy | null
  readonly isBoundary: boolean
  /** Runs alone. */
  readonly isBarrier: boolean
}

function phaseStep({ catalog }: ScriptRun, step: PlayableStep): PhaseStep {
  const strategy = strategyFor(catalog, step)
  const { before, after } = delaysOf(step, strategy)
  const { type, moduleId } = step
  const isBoundary = type === 'wait' || type === 'manual' || type === 'model' || moduleId === 'models'
  return { step, strategy, isBoundary, isBarrier: isBoundary || Boolean(strategy?.apiBarrier) || before + after > 0 }
}

/** One that can wait for the end of its phase takes along all that follows up to the next boundary. */
function nextPhase(steps: readonly PhaseStep[]): readonly PhaseStep[] {
  const [first, ...others] = steps
  if (!first) return []
  if (first.isBarrier && !first.strategy?.deferToPhaseEnd) return [first]
  const end = others.findIndex(other => (first.isBarrier ? other.isBoundary : other.isBarrier))
  return end < 0 ? steps : steps.slice(0, end + 1)
}

async function runAlone(run: ScriptRun, { step, strategy }: PhaseStep): Promise<void> {
  if (strategy?.apiBarrier) await passBarrier(run, step)
  else await executeStep(run, step)
}

async function runTogether(run: ScriptRun, steps: readonly PhaseStep[]): Promise<void> {
  const chosen = lastOfEachGroup(steps)
  const running = new RunningSteps()
  for (const { step, strategy } of chosen) if (!strategy?.deferToPhaseEnd) running.add(executeStep(run, step))
  await running.settled()
  for (const deferred of chosen) {
    if (run.isOver) return
    if (deferred.strategy?.deferToPhaseEnd) await runAlone(run, deferred)
  }
}

/** Of steps that exclude each other the last one counts, in the place of the first. */
function lastOfEachGroup(steps: readonly PhaseStep[]): readonly PhaseStep[] {
  const chosen = new Map<unknown, PhaseStep>()
  for (const step of steps) chosen.set(step.strategy?.exclusiveGroup || step, step)
  return [...chosen.values()]
}

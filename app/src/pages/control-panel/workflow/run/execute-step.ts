/*
 * Takes one step from its lookup in the catalog to the answer of its tab. Waits and manual stops
 * branch off first, as they hold the run up instead of calling an operation. The barrier variant
 * takes the same path, then fails the run if the answer counts as failed.
 */
import type { PlayableStep } from '../records.ts'
import { lengthOr } from '../values.ts'
import { askToContinue } from './manual-dialog.ts'
import { settleAfterModelSwitch } from './model-settling.ts'
import { hasFailed, type ScriptRun } from './script-run.ts'
import { delaysOf, resourceOf, strategyFor, targetIdOf } from './strategies.ts'
import { canRunUnresolved, haltCamera, operationFor } from './tab-operations.ts'

/** Runs one step with its delays and gives the answer of its tab. What has no target any more is passed over. */
export async function executeStep(run: ScriptRun, step: PlayableStep): Promise<unknown> {
  if (step.type === 'wait' || step.type === 'manual') return holdUp(run, step)
  const { catalog, hooks } = run
  const resource = resourceOf(catalog, step)
  const operation = operationFor(catalog, step)
  // A missing resource is tolerated only where canRunUnresolved agrees. A step dropped here fires
  // no hooks and uses up no delay.
  if (!operation || (!resource && !canRunUnresolved(catalog, step))) return undefined
  const strategy = strategyFor(catalog, step, resource)
  const delays = delaysOf(step, strategy)

  if (delays.before > 0) await run.pause('delay', delays.before, step)
  // The run may have ended during the pause. Leaving before onStepStart keeps start and finish
  // reports in pairs.
  if (run.isOver) return undefined
  hooks.onStepStart?.(step)
  // The operation gets a function, not a value, so it can notice an end that comes while it works.
  // A rejection still reports the finish, then reaches the caller.
  const result = await operation(() => run.isOver).finally(() => hooks.onStepFinish?.(step))
  if (strategy?.action === 'triggerHotkey' && hasFailed(result)) run.tellOfFailedKey(step, result)
  if (delays.after > 0 && !run.isOver) await run.pause('delay', delays.after, step)
  if (strategy?.action === 'switchModel' && !hasFailed(result)) await settleAfterModelSwitch(run, targetIdOf(step))
  return result
}

/** Nothing else may run beside it, and nothing goes on after its failure. */
export async function passBarrier(run: ScriptRun, step: PlayableStep): Promise<void> {
  const result = await executeStep(run, step)
  if (hasFailed(result)) run.fail(step, result)
}

async function holdUp(run: ScriptRun, step: PlayableStep): Promise<void> {
  run.hooks.onStepStart?.(step)
  try {
    if (step.type === 'manual') await waitForUser(run, step)
    else await run.pause('wait', holdOf(step), step)
  } finally {
    run.hooks.onStepFinish?.(step)
  }
}

/** Milliseconds that a wait takes. */
export function holdOf({ waitDuration, delay }: PlayableStep): number {
  // Seconds become milliseconds: a waitDuration of 1.5 gives 1500. If it comes out as 0, delay
  // decides.
  return 1000 * (lengthOr(waitDuration) || lengthOr(delay))
}

async function waitForUser(run: ScriptRun, step: PlayableStep): Promise<void> {
  run.hooks.onPause?.('manual', 0, step)
  if ((await askToContinue(step, run.sign)) === 'continue') return
  run.sign.raise()
  haltCamera(run.catalog)
}

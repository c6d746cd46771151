import { isRecord } from '../../../../../../shared/records.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { Panel } from '../../panel.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import type { PlayableStep } from '../records.ts'
import type { ExecutorHooks, PauseKind } from './hooks.ts'
import { failureText } from './step-failure.ts'
import { StopSign } from './stop-sign.ts'

export interface PlayableScript {
  readonly steps: readonly PlayableStep[]
}

/** One play of one script. Whatever it has begun asks its sign, so that a later run is never disturbed. */
export class ScriptRun {
  readonly cp: Panel
  readonly catalog: WorkflowCatalog
  readonly steps: readonly PlayableStep[]
  readonly hooks: ExecutorHooks
  readonly sign = new StopSign()
  #hasToldOfKey = false

  constructor(cp: Panel, catalog: WorkflowCatalog, { steps }: PlayableScript, hooks: ExecutorHooks) {
    this.cp = cp
    this.catalog = catalog
    this.steps = steps.filter(step => step.enabled !== false)
    this.hooks = hooks
  }

  get isOver(): boolean {
    return this.sign.isUp
  }

  /** Ends early with the run. */
  async pause(kind: PauseKind, milliseconds: number, step: PlayableStep): Promise<void> {
    this.hooks.onPause?.(kind, milliseconds, step)
    await this.sign.waitFor(milliseconds)
  }

  /** Keys have no tab that would tell of it. While VTube Studio is gone, all of them say the same. */
  tellOfFailedKey(step: PlayableStep, result: unknown): void {
    if (this.#hasToldOfKey || this.isOver) return
    this.#hasToldOfKey = true
    showWarning(failureText(step, result))
  }

  /** The show cannot go on after this step. */
  fail(step: PlayableStep, result: unknown): void {
    this.sign.raise()
    this.hooks.onStepError?.(step, result)
  }
}

/** Operations without an answer have not failed. */
export function hasFailed(result: unknown): boolean {
  return isRecord(result) && result.success === false
}

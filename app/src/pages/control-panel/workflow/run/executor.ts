import type { Panel } from '../../panel.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import { isNumeric } from '../values.ts'
import type { ExecutorHooks } from './hooks.ts'
import { playPhases } from './phase-mode.ts'
import { type PlayableScript, ScriptRun } from './script-run.ts'
import { haltCamera } from './tab-operations.ts'
import { playTimeline } from './timeline-mode.ts'

/** Plays workflows on the running VTube Studio through the operations of the tabs. */
export class WorkflowExecutor {
  readonly cp: Panel
  readonly catalog: WorkflowCatalog
  /** Those that were stopped are gone from here while they still wait for VTube Studio. */
  readonly #going = new Set<ScriptRun>()

  constructor(cp: Panel, catalog: WorkflowCatalog) {
    this.cp = cp
    this.catalog = catalog
  }

  get running(): boolean {
    return this.#going.size > 0
  }

  /** Settles when all that was begun has ended. A step that runs alone and throws lets this throw too. */
  async run(script: PlayableScript, hooks: ExecutorHooks = {}): Promise<void> {
    if (script.steps.length === 0) return
    const run = new ScriptRun(this.cp, this.catalog, script, hooks)
    this.#going.add(run)
    run.sign.whenUp(() => this.#going.delete(run))
    let completed = false
    try {
      hooks.onStart?.()
      await (isTimed(script) ? playTimeline(run) : playPhases(run))
      completed = !run.isOver
    } finally {
      run.sign.raise()
      hooks.onFinish?.({ completed })
    }
  }

  /** Starts nothing more. What VTube Studio does already goes on, but for the camera, whoever moves it. */
  stop(): void {
    for (const run of this.#going) run.sign.raise()
    haltCamera(this.catalog)
  }
}

/** Without a single time the steps follow each other. */
function isTimed({ steps }: PlayableScript): boolean {
  return steps.some(step => isNumeric(step.startMs))
}

import { haltCamera } from '../../../../stage/operations.ts'
import { playPhases, runTimeline } from '../../../../stage/schedule.ts'
import { Show } from '../../../../stage/show.ts'
import type { Panel } from '../../panel.ts'
import { normalizedScript } from '../normalize.ts'
import { isNumeric } from '../values.ts'
import type { PlayableStep } from '../workflow-records.ts'

/** Plays steps beside whatever is on stage, as the keys of cards do. */
export class WorkflowExecutor {
  readonly #panel: Panel
  /** Those that were stopped are gone from here while they still wait for VTube Studio. */
  readonly #going = new Set<Show>()

  constructor(panel: Panel) {
    this.#panel = panel
  }

  get running(): boolean {
    return this.#going.size > 0
  }

  /** Settles when all that was begun has ended. A step that runs alone and throws lets this throw too. */
  async run({ steps }: { readonly steps: readonly PlayableStep[] }): Promise<void> {
    const show = new Show({ panel: this.#panel, script: normalizedScript({ steps }) })
    this.#going.add(show)
    show.signal.addEventListener('abort', () => this.#going.delete(show))
    // Without a single time they follow each other
    const play = steps.some(({ startMs }) => isNumeric(startMs)) ? runTimeline : playPhases
    await play(show, steps).finally(() => show.turn.abort())
  }

  /** Starts nothing more. What VTube Studio does already goes on, but for the camera, whoever moves it. */
  stop(): void {
    for (const show of this.#going) show.turn.abort()
    haltCamera(this.#panel)
  }
}

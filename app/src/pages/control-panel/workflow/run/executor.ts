import { haltCamera } from '../../../../stage/operations.ts'
import { playPhases, runTimeline } from '../../../../stage/schedule.ts'
import { Show } from '../../../../stage/show.ts'
import type { Panel } from '../../panel.ts'
import { normalizedScript } from '../normalize.ts'
import { isNumeric } from '../values.ts'
import type { PlayableStep } from '../workflow-records.ts'

/** Plays steps beside a running workflow and without its checks, for the keyboard shortcuts of cards. */
export class WorkflowExecutor {
  readonly #panel: Panel
  /** Running shows. A stopped show is removed at once, even if it still waits for VTube Studio. */
  readonly #runningShows = new Set<Show>()

  constructor(panel: Panel) {
    this.#panel = panel
  }

  get running(): boolean {
    return this.#runningShows.size > 0
  }

  /** Plays the steps, and settles when all of them have ended. Throws when a step that must run alone throws. */
  async run({ steps }: { readonly steps: readonly PlayableStep[] }): Promise<void> {
    const show = new Show({ panel: this.#panel, script: normalizedScript({ steps }) })
    this.#runningShows.add(show)
    show.signal.addEventListener('abort', () => this.#runningShows.delete(show))
    // Without start times, steps run in groups: all up to the next wait together
    const play = steps.some(({ startMs }) => isNumeric(startMs)) ? runTimeline : playPhases
    await play(show, steps).finally(() => show.turn.abort())
  }

  /** Starts no further steps, and stops the camera. What VTube Studio is already doing for other steps goes on. */
  stop(): void {
    for (const show of this.#runningShows) show.turn.abort()
    haltCamera(this.#panel)
  }
}

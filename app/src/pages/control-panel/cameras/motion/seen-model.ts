/*
 * Reads and moves the model through a camera stage, and keeps the last placement read or requested
 * in `lastKnown`.
 */
import type { Result } from '../../../../../../shared/results.ts'
import type { ModelPlacement } from '../placement.ts'
import type { CameraStage } from './camera-stage.ts'

/** The model on stage, and where it was last as far as we know. */
export class SeenModel {
  readonly #stage: CameraStage
  lastKnown: ModelPlacement | null = null

  constructor(stage: CameraStage) {
    this.#stage = stage
  }

  async look(): Promise<ModelPlacement | null> {
    const place = await this.#stage.placement()
    // A null answer leaves `lastKnown` at the older placement.
    if (place) this.remember(place)
    return place
  }

  remember(place: ModelPlacement): void {
    this.lastKnown = place
  }

  move(to: ModelPlacement, seconds: number): Promise<Result> {
    // A timed move isn't recorded here, so `lastKnown` stays at the old place until the next
    // `look` or `remember`.
    if (seconds === 0) this.remember(to)
    return this.#stage.move(to, seconds)
  }

  follow(to: ModelPlacement, seconds: number): Promise<Result> {
    this.remember(to)
    return this.#stage.follow(to, seconds)
  }
}

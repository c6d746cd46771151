/*
 * Passes placement requests on to a camera stage and notes in `lastKnown` where the model was
 * found or sent.
 */
import type { Result } from '../../../../../../shared/results.ts'
import type { ModelPlacement } from '../placement.ts'
import type { CameraStage } from './camera-stage.ts'

/** The loaded model, with its last known position. */
export class TrackedModel {
  readonly #stage: CameraStage
  lastKnown: ModelPlacement | null = null

  constructor(stage: CameraStage) {
    this.#stage = stage
  }

  async look(): Promise<ModelPlacement | null> {
    const placement = await this.#stage.placement()
    if (placement) this.remember(placement)
    return placement
  }

  remember(placement: ModelPlacement): void {
    this.lastKnown = placement
  }

  move(to: ModelPlacement, seconds: number): Promise<Result> {
    // Only a jump is recorded, and before the stage answers: a failed result doesn't take it back.
    if (seconds === 0) this.remember(to)
    return this.#stage.move(to, seconds)
  }

  follow(to: ModelPlacement, seconds: number): Promise<Result> {
    // Unlike in `move`, the target is recorded for any duration.
    this.remember(to)
    return this.#stage.follow(to, seconds)
  }
}

/*
 * Keeps one straight move as start, target, begin and duration, and works out the position from
 * the clock whenever it is asked. No timer drives the model; timers only delay the answers by
 * answerMs. Tests set the public fields to simulate failures and read the recorded moves
 * afterwards.
 */
import type { Result } from '../../../../../../shared/results.ts'
import { between, defaultPlacement, type ModelPlacement } from '../placement.ts'
import type { CameraStage } from './camera-stage.ts'

/** Simulates VTube Studio for tests: its model moves evenly, on the test's clock. */
export class FakeStage implements CameraStage {
  #from: ModelPlacement = defaultPlacement
  #to: ModelPlacement = defaultPlacement
  #start = 0
  #durationMs = 0
  readonly expressions = new Set<string>()
  /** Fails all requests, as after a lost connection. */
  isGone = false
  /** Moves the model but fails the request, as if the answer came too late. */
  isBusy = false
  answerMs = 2
  /** All moves that were sent, with their time. */
  readonly moves: {
    readonly at: number
    readonly to: ModelPlacement
    readonly seconds: number
    readonly way: string
  }[] = []
  readonly toggled: string[] = []
  questions = 0

  get now(): ModelPlacement {
    // A duration of 0 counts as finished. Otherwise 500 ms into a move of 2 seconds gives a share
    // of 0.25.
    const share = this.#durationMs > 0 ? (performance.now() - this.#start) / this.#durationMs : 1
    return share < 1 ? between(this.#from, this.#to, share) : this.#to
  }

  put(placement: Partial<ModelPlacement>): void {
    // Fields that are not given fall back to the default placement, not to the present one.
    this.#to = { ...defaultPlacement, ...placement }
    this.#durationMs = 0
  }

  async placement(): Promise<ModelPlacement | null> {
    await this.#answer()
    // Read after the delay, so the answer holds the position at the time it arrives.
    return this.isGone ? null : this.now
  }

  move(to: ModelPlacement, seconds: number): Promise<Result> {
    return this.#startMove(to, seconds, 'move')
  }

  follow(to: ModelPlacement, seconds: number): Promise<Result> {
    return this.#startMove(to, seconds, 'follow')
  }

  async activeExpressions(): Promise<readonly string[] | null> {
    this.questions += 1
    await this.#answer()
    return this.isGone ? null : [...this.expressions]
  }

  async toggleExpression(file: string): Promise<Result> {
    await this.#answer()
    this.toggled.push(file)
    if (!this.expressions.delete(file)) this.expressions.add(file)
    return { success: true }
  }

  async #startMove(to: ModelPlacement, seconds: number, way: string): Promise<Result> {
    this.moves.push({ at: performance.now(), to, seconds, way })
    if (!this.isGone) {
      // Must come before the other fields change, because now depends on them. A new move thus
      // starts from where the interrupted one had got to.
      this.#from = this.now
      this.#to = to
      this.#start = performance.now()
      this.#durationMs = seconds * 1000
    }
    await this.#answer()
    const isLost = this.isGone || this.isBusy
    return isLost ? { success: false, error: 'No answer', reason: 'connection' } : { success: true }
  }

  #answer(): Promise<void> {
    return new Promise(resolve => setTimeout(resolve, this.answerMs))
  }
}

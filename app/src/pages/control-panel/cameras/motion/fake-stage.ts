import type { Result } from '../../../../../../shared/results.ts'
import { between, type ModelPlacement, usualPlacement } from '../placement.ts'
import type { CameraStage } from './camera-stage.ts'

/** For tests: a VTube Studio that moves its model evenly, on the clock of the test. */
export class FakeStage implements CameraStage {
  #from: ModelPlacement = usualPlacement
  #to: ModelPlacement = usualPlacement
  #start = 0
  #durationMs = 0
  readonly expressions = new Set<string>()
  /** Its connection is lost. */
  isGone = false
  /** It moves the model, and answers too late. */
  isBusy = false
  answerMs = 2
  /** Everything that was sent, with its time. */
  readonly moves: {
    readonly at: number
    readonly to: ModelPlacement
    readonly seconds: number
    readonly way: string
  }[] = []
  readonly toggled: string[] = []
  questions = 0

  get now(): ModelPlacement {
    const share = this.#durationMs > 0 ? (performance.now() - this.#start) / this.#durationMs : 1
    return share < 1 ? between(this.#from, this.#to, share) : this.#to
  }

  put(place: Partial<ModelPlacement>): void {
    this.#to = { ...usualPlacement, ...place }
    this.#durationMs = 0
  }

  async placement(): Promise<ModelPlacement | null> {
    await this.#answer()
    return this.isGone ? null : this.now
  }

  move(to: ModelPlacement, seconds: number): Promise<Result> {
    return this.#take(to, seconds, 'move')
  }

  follow(to: ModelPlacement, seconds: number): Promise<Result> {
    return this.#take(to, seconds, 'follow')
  }

  async activeExpressions(): Promise<readonly string[] | null> {
    this.questions += 1
    await this.#answer()
    return this.isGone ? null : [...this.expressions]
  }

  async toggleExpression(file: string): Promise<void> {
    await this.#answer()
    this.toggled.push(file)
    if (!this.expressions.delete(file)) this.expressions.add(file)
  }

  async #take(to: ModelPlacement, seconds: number, way: string): Promise<Result> {
    this.moves.push({ at: performance.now(), to, seconds, way })
    if (!this.isGone) {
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

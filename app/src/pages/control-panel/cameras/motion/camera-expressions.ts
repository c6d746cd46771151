import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import type { CameraStage } from './camera-stage.ts'

/**
 * Expressions that belong to a camera. VTube Studio only toggles them, so each change looks first, and no two run at once:
 * the second would undo the first. While VTube Studio does not tell what is on, nothing is changed.
 */
export class CameraExpressions {
  readonly #stage: CameraStage
  readonly #gate = new ExclusiveGate()

  constructor(stage: CameraStage) {
    this.#stage = stage
  }

  /** Those that are on now, once earlier changes are through. */
  active(): Promise<readonly string[]> {
    return this.#gate.run(async () => (await this.#stage.activeExpressions()) ?? [])
  }

  /** Switches these on and leaves the others. */
  add(files: readonly string[]): Promise<void> {
    return this.#change(active => files.filter(file => !active.includes(file)))
  }

  /** Leaves these on and nothing else. */
  restore(files: readonly string[]): Promise<void> {
    return this.#change(active => [
      ...active.filter(file => !files.includes(file)),
      ...files.filter(file => !active.includes(file)),
    ])
  }

  #change(wrongOnes: (active: readonly string[]) => readonly string[]): Promise<void> {
    return this.#gate.run(async () => {
      const active = await this.#stage.activeExpressions()
      for (const file of active ? wrongOnes(active) : []) await this.#stage.toggleExpression(file)
    })
  }
}

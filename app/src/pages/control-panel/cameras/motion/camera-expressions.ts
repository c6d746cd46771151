import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../../../../shared/async/time-limit.ts'
import type { CameraStage } from './camera-stage.ts'

/**
 * Turns the expressions of a camera on and off. Their hotkeys only toggle, so each change first asks which expressions
 * are on, and only one change runs at a time. Nothing is changed while VTube Studio doesn't answer.
 */
export class CameraExpressions {
  readonly #stage: CameraStage
  readonly #gate = new ExclusiveGate()

  constructor(stage: CameraStage) {
    this.#stage = stage
  }

  /** Returns the files of the expressions that are on after earlier changes. Null when VTube Studio doesn't answer. */
  active(): Promise<readonly string[] | null> {
    return this.#gate.run(() => this.#stage.activeExpressions())
  }

  /** Turns these expressions on and doesn't change any others. */
  add(files: readonly string[]): Promise<void> {
    return this.#change(active => files.filter(file => !active.includes(file)))
  }

  /** Turns these expressions off and doesn't change any others. */
  remove(files: readonly string[]): Promise<void> {
    return this.#change(active => files.filter(file => active.includes(file)))
  }

  #change(wrongOnes: (active: readonly string[]) => readonly string[]): Promise<void> {
    return this.#gate.run(async () => {
      if (await this.#toggle(wrongOnes)) return
      // The hotkey may have worked although its answer got lost, so look again before it is triggered once more
      await delay(250)
      await this.#toggle(wrongOnes)
    })
  }

  /** Returns false if VTube Studio did not confirm a change. */
  async #toggle(wrongOnes: (active: readonly string[]) => readonly string[]): Promise<boolean> {
    const active = await this.#stage.activeExpressions()
    let areConfirmed = true
    for (const file of active ? wrongOnes(active) : []) {
      const answer = await this.#stage.toggleExpression(file)
      if (answer?.success === false) areConfirmed = false
    }
    return areConfirmed
  }
}

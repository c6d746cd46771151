/** Steps that nobody waits for at once. One that throws has only failed. */
export class RunningSteps {
  #steps: Promise<unknown>[] = []

  add(step: Promise<unknown>): void {
    this.#steps.push(step.catch(error => console.error('[Workflow] step failed:', error)))
  }

  async settled(): Promise<void> {
    const steps = this.#steps
    this.#steps = []
    await Promise.all(steps)
  }
}

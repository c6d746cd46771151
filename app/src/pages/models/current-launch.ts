import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { RunningLaunch } from './card-state.ts'
import { getModelDisplayName, getModelsFeatureFlags } from './models-renderers.ts'
import { launchTask, type Task } from './progress-box.ts'

/** The launch that runs. There is one at a time, and everybody who asks for another gets its result. */
export class CurrentLaunch {
  readonly #flight = new SingleFlight<unknown>()
  readonly #onChange: () => void
  #launched: ModelCatalogEntry | undefined
  /** Until the launch has failed, when its card tells nothing more although a repair may go on. */
  #entry: ModelCatalogEntry | undefined
  #hasArrived = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get promise(): Promise<unknown> | null {
    return this.#flight.current ?? null
  }

  get running(): boolean {
    return this.#flight.running
  }

  /** Without an entry, no card tells of the launch. */
  run(operation: () => Promise<unknown>, entry?: ModelCatalogEntry): Promise<unknown> {
    if (!this.running) this.#turnTo(entry)
    return this.#flight.run(() => operation().finally(() => this.#turnTo(undefined)))
  }

  isOf(path: string): boolean {
    return this.#launched?.path === path
  }

  /** VTube Studio has taken the model. The launch goes on with what follows. */
  arrive(): void {
    this.#hasArrived = true
  }

  /** The work on the stage is over: a model that has not arrived will not come, unless the user has it tried again. */
  settle(): void {
    if (!this.#hasArrived) this.#show(undefined)
  }

  tryAgain(): void {
    if (!this.#entry) this.#show(this.#launched)
  }

  get modelName(): string {
    return this.#launched ? getModelDisplayName(this.#launched, getModelsFeatureFlags()) : ''
  }

  get task(): Task {
    return { ...launchTask, name: this.modelName, picture: this.#launched?.iconBase64 }
  }

  /** What the cards tell. */
  state(isAsking: boolean): RunningLaunch | null {
    if (!this.#entry) return null
    return { entry: this.#entry, step: this.#hasArrived ? 'arrived' : isAsking ? 'asking' : 'working' }
  }

  #turnTo(entry: ModelCatalogEntry | undefined): void {
    this.#launched = entry
    this.#show(entry)
  }

  #show(entry: ModelCatalogEntry | undefined): void {
    this.#entry = entry
    this.#hasArrived = false
    this.#onChange()
  }
}

import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { RunningLaunch } from './card-state.ts'
import { getModelDisplayName, getModelsFeatureFlags } from './models-renderers.ts'
import { launchTask, type Task } from './progress-box.ts'

/** The running launch. Only one runs at a time: a second call of `run` returns the result of the first. */
export class CurrentLaunch {
  readonly #flight = new SingleFlight<unknown>()
  readonly #onChange: () => void
  #launched: ModelCatalogEntry | undefined
  /** The model whose card shows the launch. Undefined once the launch has failed, although a repair may still run. */
  #entry: ModelCatalogEntry | undefined
  #isLoaded = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get promise(): Promise<unknown> | null {
    return this.#flight.current ?? null
  }

  get running(): boolean {
    return this.#flight.running
  }

  /** Without an entry, no card shows the launch. */
  run(operation: () => Promise<unknown>, entry?: ModelCatalogEntry): Promise<unknown> {
    if (!this.running) this.#setModel(entry)
    return this.#flight.run(() => operation().finally(() => this.#setModel(undefined)))
  }

  isOf(path: string): boolean {
    return this.#launched?.path === path
  }

  /** Called when VTube Studio has loaded the model, while the launch still runs. */
  setLoaded(): void {
    this.#isLoaded = true
  }

  /**
   * Called when the progress box closes. If the model has not been loaded by then, its card no longer shows the launch.
   */
  endStageWork(): void {
    if (!this.#isLoaded) this.#show(undefined)
  }

  tryAgain(): void {
    if (!this.#entry) this.#show(this.#launched)
  }

  get modelName(): string {
    return this.#launched ? getModelDisplayName(this.#launched, getModelsFeatureFlags()) : ''
  }

  get task(): Task {
    return { ...launchTask, name: this.modelName, image: this.#launched?.iconBase64 }
  }

  /** What the cards show of the launch. `isAsking`: VTube Studio asks the user to allow the plugin. */
  state(isAsking: boolean): RunningLaunch | null {
    if (!this.#entry) return null
    return { entry: this.#entry, step: this.#isLoaded ? 'arrived' : isAsking ? 'asking' : 'working' }
  }

  #setModel(entry: ModelCatalogEntry | undefined): void {
    this.#launched = entry
    this.#show(entry)
  }

  #show(entry: ModelCatalogEntry | undefined): void {
    this.#entry = entry
    this.#isLoaded = false
    this.#onChange()
  }
}

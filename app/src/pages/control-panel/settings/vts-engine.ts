import { isRecord } from '../../../../../shared/records.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'

const defaultMs = 50

/** Stores the pause between two requests to VTube Studio in fast sequences, such as camera moves. */
export class VTSEngine {
  readonly _state = isRecord(cpStateStore.state.engine) ? cpStateStore.state.engine : {}

  constructor() {
    if (this._state.interval === undefined) this.#store(defaultMs)
  }

  /** Milliseconds. */
  getInterval(): number {
    return withinLimits(this._state.interval)
  }

  setInterval(milliseconds: number): void {
    this.#store(withinLimits(milliseconds))
  }

  #store(interval: number): void {
    this._state.interval = interval
    cpStateStore.savePatch({ engine: this._state })
  }
}

function withinLimits(interval: unknown): number {
  return Math.min(100, Math.max(10, Number(interval) || defaultMs))
}

export const vtsEngine = new VTSEngine()

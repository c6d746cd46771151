import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { vtsStartedAt } from '../../../services/late-answer.ts'

/** Knows which background viewers see. VTube Studio only reports changes, so it is unknown before the first one. */
export class BackgroundOnStage {
  #lastChange: { readonly name: string; readonly reportedAt: number } | null = null
  #isVtsLost = false
  readonly #onChange: () => void

  constructor(onChange: () => void) {
    this.#onChange = onChange
    apiService.onBackgroundChange(name => {
      this.#lastChange = { name, reportedAt: Date.now() }
      onChange()
    })
  }

  is({ nameNoExt }: BackgroundEntry): boolean {
    return !this.#isVtsLost && this.#lastChange?.name === nameNoExt
  }

  disconnect(): void {
    this.#isVtsLost = true
    this.#onChange()
  }

  /** Called when VTube Studio answers again. If it was restarted meanwhile, the current background is unknown. */
  async reconnect(): Promise<void> {
    const lastChange = this.#lastChange
    const startedAt = lastChange ? await vtsStartedAt() : 0
    if (lastChange === this.#lastChange && lastChange && (startedAt === 0 || startedAt > lastChange.reportedAt))
      this.#lastChange = null
    this.#isVtsLost = false
    this.#onChange()
  }
}

import { Poll } from '../../../../../shared/async/poll.ts'
import { failure, isNobodyOnStage, type Result } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import type { PanelParts } from '../panel-parts.ts'
import { ensureEncryptedRuntime, isNonBlockingRuntimeFailure } from './readiness.ts'

const intervalMs = 2500
/** Preparing the runtime takes VTube Studio away from everything else, so one that fails is repeated once, and later. */
const prepareAgainMs = 30_000

type RecoveryParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'guard' | 'context'>

/** Tries again and again while VTube Studio does not answer, and brings the panel back when it does. */
export class VtsRecovery {
  /** Why the last attempt failed, or null while nothing has to be recovered. */
  lastFailure: Result | null = null
  readonly #parts: RecoveryParts
  readonly #poll = new Poll(intervalMs, () => this.#attempt())
  /** Time before which the runtime is not prepared again; 0 until it has failed. */
  #prepareAfter = 0

  constructor(parts: RecoveryParts) {
    this.#parts = parts
  }

  get isRunning(): boolean {
    return this.lastFailure !== null
  }

  /** Not for a silence that a model loaded anew for us explains. */
  schedule(reason: string, failure: Result): void {
    if (!this.#parts.guard.mutes(failure)) this.start(reason, failure)
  }

  start(reason: string, failure: Result): void {
    const { state, registry, screen } = this.#parts
    if (!state.isActive || this.isRunning) return
    console.warn('[CP] waiting for VTube Studio:', reason, failure.error)
    this.lastFailure = failure
    this.#prepareAfter = 0
    state.isModelLive = false
    state.hotkeys = state.hotkeys.map(hotkey => ({ ...hotkey, active: false }))
    screen.drawFrame()
    for (const tab of registry.tabs) tab.onVtsLost()
    this.#poll.start()
  }

  stop(): void {
    this.#poll.stop()
    this.lastFailure = null
  }

  async #attempt(): Promise<void> {
    if (this.#parts.state.isLoading) return
    try {
      const answer = await apiService.cpGetHotkeys()
      if (!answer.success && !isNobodyOnStage(answer)) return this.#tell(answer)
      if (!this.isRunning || Date.now() < this.#prepareAfter) return
      // A VTube Studio that the user started again may lack the drive with the encrypted models
      const isRepeated = this.#prepareAfter > 0
      const runtime = await ensureEncryptedRuntime({ quietly: isRepeated })
      const isMissing = !runtime.success && !isNonBlockingRuntimeFailure(runtime)
      // Where it fails again the panel works without, as one does that is opened then
      if (isMissing && (runtime.isUnchanged || !isRepeated)) {
        if (!runtime.isUnchanged) this.#prepareAfter = Date.now() + prepareAgainMs
        return this.#tell(runtime)
      }
      if (!this.isRunning) return
      this.stop()
      const { state, registry, context } = this.#parts
      const { success } = await context.refresh('vts-recovery-ready')
      // The refresh has drawn this tab and told only the others
      if (success) registry.getTab(state.currentTab)?.onDataRefreshed()
    } catch (error) {
      this.#tell(failure(error))
    }
  }

  #tell(failure: Result): void {
    if (!this.isRunning) return
    this.lastFailure = failure
    this.#parts.screen.drawFrame()
  }
}

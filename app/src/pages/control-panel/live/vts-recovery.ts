import { Poll } from '../../../../../shared/async/poll.ts'
import { failure, isNobodyOnStage, type Result } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import type { PanelParts } from '../panel-parts.ts'
import { ensureEncryptedRuntime, isNonBlockingRuntimeFailure } from './readiness.ts'

const intervalMs = 2500
/** Preparing the runtime interrupts VTube Studio, so after a failure it is repeated only once, after this time. */
const prepareAgainMs = 30_000

type RecoveryParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'guard' | 'context'>

/** Reconnects to VTube Studio while it doesn't answer, and refreshes the panel afterwards. */
export class VtsRecovery {
  /** The last failure, or null if the connection is fine. */
  lastFailure: Result | null = null
  readonly #parts: RecoveryParts
  readonly #poll = new Poll(intervalMs, () => this.#attempt())
  /** Earliest time of the second attempt to prepare the runtime. 0 until the first has failed. */
  #prepareAfter = 0

  constructor(parts: RecoveryParts) {
    this.#parts = parts
  }

  get isRunning(): boolean {
    return this.lastFailure !== null
  }

  /** Starts the recovery, unless the model is being reloaded on the launcher's request. */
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
      if (!answer.success && !isNobodyOnStage(answer)) return this.#showFailure(answer)
      if (!this.isRunning || Date.now() < this.#prepareAfter) return
      // If the user has restarted VTube Studio, the drive with the encrypted models may be missing
      const isRepeated = this.#prepareAfter > 0
      const runtime = await ensureEncryptedRuntime({ quietly: isRepeated })
      const isMissing = !runtime.success && !isNonBlockingRuntimeFailure(runtime)
      // If the second attempt fails too, the panel works without encrypted models
      if (isMissing && !isRepeated) {
        this.#prepareAfter = Date.now() + (runtime.isUnchanged ? 0 : prepareAgainMs)
        return this.#showFailure(runtime)
      }
      if (!this.isRunning) return
      this.stop()
      const { state, registry, context } = this.#parts
      const { success } = await context.refresh('vts-recovery-ready')
      // `refresh` has redrawn the current tab, but called `onDataRefreshed` only on the others
      if (success) registry.getTab(state.currentTab)?.onDataRefreshed()
    } catch (error) {
      this.#showFailure(failure(error))
    }
  }

  #showFailure(failure: Result): void {
    if (!this.isRunning) return
    this.lastFailure = failure
    this.#parts.screen.drawFrame()
  }
}

import { Generation } from '../../../../../shared/async/generation.ts'
import { withTimeLimit } from '../../../../../shared/async/time-limit.ts'
import type { PanelParts } from '../panel-parts.ts'
import { ensureEncryptedRuntime, ensureVtsStarted } from './readiness.ts'

/** A running VTube Studio answers within this time, even if the live bridge has to start first. */
const openTimeoutMs = 3000

type EntryParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'context' | 'recovery' | 'monitor' | 'vtsProblem'>

/** Opens and closes the control panel. Neither changes what viewers see. */
export class PanelEntry {
  readonly #parts: EntryParts
  readonly #entries = new Generation()

  constructor(parts: EntryParts) {
    this.#parts = parts
  }

  async enter(): Promise<void> {
    const { state, registry, screen, context, recovery, monitor } = this.#parts
    const entry = this.#entries.begin()
    state.isActive = true
    state.isModelLive = false
    // The caller may have chosen a tab that this edition doesn't have
    if (!registry.getTab(state.currentTab)) state.currentTab = registry.ids[0] ?? state.currentTab
    screen.show()
    const isOpen = await this.#openAtOnce()
    if (!entry.current) return
    const runtime = await ensureEncryptedRuntime({ quietly: false })
    if (!entry.current) return
    if (!isOpen || !runtime.isUnchanged) {
      await ensureVtsStarted({
        purpose: 'panel',
        isAwaited: () => entry.current,
        failed: (reason, failure) => recovery.schedule(reason, failure),
      })
      if (!entry.current) return
      await context.refresh('enter-control-panel')
      if (!entry.current) return
    }
    registry.getTab(state.currentTab)?.onActivate()
    monitor.start()
  }

  /**
   * Shows the cards at once if VTube Studio already runs, without waiting for the checks of the runtime and the
   * program. Returns false if VTube Studio doesn't answer in time.
   */
  #openAtOnce(): Promise<boolean> {
    const limit = { milliseconds: openTimeoutMs, error: () => new Error('VTube Studio does not answer yet') }
    return withTimeLimit(this.#parts.context.loadIfRunning(), limit).catch(() => false)
  }

  exit(): void {
    const { state, registry, screen, recovery, monitor, vtsProblem } = this.#parts
    this.#entries.cancel()
    state.isActive = false
    monitor.stop()
    recovery.stop()
    vtsProblem.follow(false)
    screen.hide()
    registry.getTab(state.currentTab)?.onDeactivate()
  }
}

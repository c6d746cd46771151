import { Generation } from '../../../../../shared/async/generation.ts'
import { withTimeLimit } from '../../../../../shared/async/time-limit.ts'
import type { PanelParts } from '../panel-parts.ts'
import { ensureEncryptedRuntime, ensureVtsStarted } from './readiness.ts'

/** A VTube Studio that runs answers sooner, even when the live bridge has to start first. */
const patienceMs = 3000

type EntryParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'context' | 'recovery' | 'monitor' | 'away'>

/** Opens the panel on the running VTube Studio, and leaves it. Nobody on stage notices either. */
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
    // Others may ask for a tab that this edition does not have
    if (!registry.getTab(state.currentTab)) state.currentTab = registry.ids[0] ?? state.currentTab
    screen.show()
    const isOpen = await this.#openAtOnce()
    if (!entry.current) return
    const runtime = await ensureEncryptedRuntime({ quietly: false })
    if (!entry.current) return
    if (!isOpen || !runtime.isUnchanged) {
      await ensureVtsStarted({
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
   * VTube Studio mostly runs already. Then the cards need not wait for the looks at the runtime and at the program. False
   * when it has to be started, or may have to.
   */
  #openAtOnce(): Promise<boolean> {
    const limit = { milliseconds: patienceMs, error: () => new Error('VTube Studio does not answer yet') }
    return withTimeLimit(this.#parts.context.lookFirst(), limit).catch(() => false)
  }

  exit(): void {
    const { state, registry, screen, recovery, monitor, away } = this.#parts
    this.#entries.cancel()
    state.isActive = false
    monitor.stop()
    recovery.stop()
    away.follow(false)
    screen.hide()
    registry.getTab(state.currentTab)?.onDeactivate()
  }
}

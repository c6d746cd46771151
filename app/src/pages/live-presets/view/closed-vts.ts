import { Poll } from '../../../../../shared/async/poll.ts'
import { isConnectionLost } from '../../../../../shared/results.ts'
import type { VtsChange } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { type ClosedReason, whyVtsIsClosed } from '../../../services/late-answer.ts'
import { stage } from '../../../stage/stage.ts'
import { whileSeen } from '../../../utils/while-seen.ts'

const pollMs = 5000
const shutdownMs = 2000

/** Notices when VTube Studio is closed. Sends it no request until the user has allowed the launcher's plugin. */
export class ClosedVts {
  /** Null while VTube Studio runs. */
  reason: ClosedReason | null = null
  readonly #onChange: () => void
  readonly #poll = new Poll(pollMs, () => this.#check())
  /** Last reported state. Can be outdated: a connection that is paused for a command doesn't report its end. */
  #isConnected = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
    apiService.onVtsChange(change => this.handleVtsChange(change))
  }

  handleVtsChange({ isConnected }: VtsChange): void {
    this.#isConnected = isConnected
    void this.#check()
    // VTube Studio still runs for a moment after the connection has ended
    if (!isConnected) setTimeout(() => this.#check(), shutdownMs)
  }

  /** Checks regularly while the page is visible. */
  watchOver(page: HTMLElement): void {
    whileSeen(page, this.#poll, 'window')
  }

  async #check(): Promise<void> {
    const closedReason = await whyVtsIsClosed()
    const reason = closedReason && (await this.#answers()) ? null : closedReason
    if (reason) stage.loseScene()
    if (reason === this.reason) return
    this.reason = reason
    this.#onChange()
  }

  /**
   * Returns true if VTube Studio answers. It is then running, even if it isn't the installation that the launcher
   * knows.
   */
  async #answers(): Promise<boolean> {
    if (!this.#isConnected) return false
    const answer = await apiService.cpGetCurrentModel()
    this.#isConnected = !isConnectionLost(answer)
    return this.#isConnected
  }
}

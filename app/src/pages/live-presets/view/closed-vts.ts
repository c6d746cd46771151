import { Poll } from '../../../../../shared/async/poll.ts'
import { isConnectionLost } from '../../../../../shared/results.ts'
import type { VtsChange } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { stage } from '../../../stage/stage.ts'
import { whileSeen } from '../../../utils/while-seen.ts'

const lookAgainMs = 5000
const endingMs = 2000

/** Notices that VTube Studio is closed. It is asked for nothing before its user has let the launcher in. */
export class ClosedVts {
  isClosed = false
  readonly #onChange: () => void
  readonly #poll = new Poll(lookAgainMs, () => this.#look())
  /** When last heard of. A connection that makes way for a command does not tell of its end. */
  #isConnected = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
    apiService.onVtsChange(change => this.hear(change))
  }

  hear({ isConnected }: VtsChange): void {
    this.#isConnected = isConnected
    void this.#look()
    // Who is being closed still runs for a moment
    if (!isConnected) setTimeout(() => this.#look(), endingMs)
  }

  /** What shows the answer. */
  watchOver(page: HTMLElement): void {
    whileSeen(page, this.#poll, 'window')
  }

  async #look(): Promise<void> {
    const isClosed = (await isVtsClosed()) && !(await this.#answers())
    if (isClosed) stage.loseScene()
    if (isClosed === this.isClosed) return
    this.isClosed = isClosed
    this.#onChange()
  }

  /** Then it runs, wherever it is installed. */
  async #answers(): Promise<boolean> {
    if (!this.#isConnected) return false
    const answer = await apiService.cpGetCurrentModel()
    this.#isConnected = !isConnectionLost(answer)
    return this.#isConnected
  }
}

import { Poll } from '../../../../../shared/async/poll.ts'
import type { VtsChange } from '../../../../bridge/events.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { stage } from '../../../stage/stage.ts'
import { whileSeen } from '../../../utils/while-seen.ts'

const lookAgainMs = 5000
const endingMs = 2000

/** Notices that VTube Studio is closed, without asking it for anything: its user need not have let the launcher in yet. */
export class ClosedVts {
  isClosed = false
  readonly #onChange: () => void
  readonly #poll = new Poll(lookAgainMs, () => this.#look())
  /** Then it runs, wherever it is installed. */
  #isConnected = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
    launcher.onVtsChange(change => this.hear(change))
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
    const isClosed = !this.#isConnected && (await isVtsClosed()) && !this.#isConnected
    if (isClosed) stage.loseScene()
    if (isClosed === this.isClosed) return
    this.isClosed = isClosed
    this.#onChange()
  }
}

import { Poll } from '../../../../../shared/async/poll.ts'
import { isConnectionLost, type Result } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import { tellsOfLostVts } from '../../../services/user-language.ts'
import { closeToasts, tellElsewhere } from '../../../utils/toast.ts'
import type { VtsAway } from '../../../vts-away/vts-away.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { PanelParts } from '../panel-parts.ts'

const lookAgainMs = 2500

type AwayParts = Pick<PanelParts, 'state' | 'screen' | 'recovery' | 'entry'>

/** Finds out why VTube Studio does not answer, for as long as it does not, and does what helps. */
export class PanelAway {
  /** Null while all is well, and for a silence that may soon be over. */
  reason: Away | null = null
  readonly #parts: AwayParts
  readonly #poll = new Poll(lookAgainMs, () => this.#look())
  /** Since when it runs without an answer, whether it was closed before, and whether its API is known to be off. */
  #silence: { since: number; wasClosed: boolean; isApiOff: boolean } | null = null
  /** When it was last known to answer. */
  #answeredAt = 0
  #isStarting = false
  /** The panel says why VTube Studio does not answer. Messages would only say it again, for each thing that fails. */
  #endQuiet = () => {}

  constructor(parts: AwayParts) {
    this.#parts = parts
  }

  /** Nobody is on stage any more. A VTube Studio that is only silent still shows its model. */
  get hasEnded(): boolean {
    return this.reason === 'missing' || this.reason === 'closed' || this.reason === 'starting'
  }

  /** At each drawing of the panel, and at its end. */
  follow(isLost: boolean): void {
    if (!isLost && this.#parts.state.isModelLive) this.#answeredAt = Date.now()
    if (this.#isStarting || isLost === (this.#silence !== null)) return
    this.#silence = isLost ? { since: Date.now(), wasClosed: false, isApiOff: false } : null
    this.reason = null
    this.#endQuiet()
    if (isLost) this.#poll.start()
    else {
      this.#poll.stop()
      closeToasts(tellsOfLostVts)
    }
  }

  /** Takes the road of the button that opens the panel, which starts VTube Studio where it does not run. */
  async help(): Promise<void> {
    if (this.reason === 'missing' && !(await chooseOtherFolder())) return
    if (!modelsPage.vtsPath || this.#isStarting) return
    const { recovery, entry, screen } = this.#parts
    recovery.stop()
    this.follow(false)
    this.#isStarting = true
    this.reason = 'starting'
    screen.drawFrame()
    try {
      await entry.enter()
    } finally {
      this.#isStarting = false
      this.reason = null
      screen.drawFrame()
    }
  }

  async #look(): Promise<void> {
    const silence = this.#silence
    const folder = modelsPage.vtsPath ?? ''
    const check = await apiService.checkVtsRunning(folder)
    const { lastFailure } = this.#parts.recovery
    if (!lastFailure || !silence || silence !== this.#silence) return
    const before = this.reason
    if (check.success) {
      const { vts_running: isRunning, vts_found: isFound, vts_started_at: startedAt } = check
      if (!isRunning) Object.assign(silence, { since: Date.now(), wasClosed: true, isApiOff: false })
      if (lastFailure.code === 'VTS_API_OFF') silence.isApiOff = true
      this.reason = whyAway({
        ...silence,
        lastFailure,
        hasFolder: folder !== '' && isFound,
        isRunning,
        hasAnswered: startedAt !== undefined && this.#answeredAt > startedAt,
        silentFor: Date.now() - silence.since,
        runsFor: Date.now() - (startedAt ?? silence.since),
      })
    } else if (Date.now() - silence.since >= patienceMs.loading) {
      // A check that failed says nothing: viewers may see the model all the same
      this.reason ??= 'failed'
    }
    if (this.reason === before) return
    this.#endQuiet()
    if (this.reason) this.#endQuiet = tellElsewhere(tellsOfLostVts)
    this.#parts.screen.drawFrame()
  }
}

/** False when the user has backed out: there is still nothing to start. */
async function chooseOtherFolder(): Promise<boolean> {
  const before = modelsPage.vtsPath
  await modelsPage.selectVtsDirectory()
  return modelsPage.vtsPath !== before
}

/** `failed`: the last failure says it itself. */
export type Away = VtsAway | 'failed'

export interface Silence {
  readonly lastFailure: Result
  readonly hasFolder: boolean
  readonly isRunning: boolean
  /** Since its start. */
  readonly hasAnswered: boolean
  /** Somebody has started it since. */
  readonly wasClosed: boolean
  readonly isApiOff: boolean
  /** Milliseconds since it was seen to run without an answer. */
  readonly silentFor: number
  /** Milliseconds since its start. */
  readonly runsFor: number
}

/** While it loads a model VTube Studio can be silent for a while, and until it has started for much longer. */
const patienceMs = { loading: 15_000, starting: 90_000 }

export function whyAway(silence: Silence): Away | null {
  const { lastFailure, hasFolder, isRunning, hasAnswered, wasClosed, isApiOff, silentFor, runsFor } = silence
  if (!hasFolder) return 'missing'
  if (!isRunning) return 'closed'
  if (lastFailure.reason === 'permission_asked') return 'asks'
  if (lastFailure.reason === 'permission_refused') return 'refused'
  if (isApiOff) return 'off'
  // It answers, and something else is in the way, such as the drive of the encrypted models
  if (!isConnectionLost(lastFailure)) return 'failed'
  const isApiClosed = lastFailure.reason === 'api_closed'
  if ((wasClosed || (isApiClosed && !hasAnswered)) && runsFor < patienceMs.starting) return 'starting'
  if (silentFor < patienceMs.loading) return null
  return isApiClosed ? 'off' : 'failed'
}

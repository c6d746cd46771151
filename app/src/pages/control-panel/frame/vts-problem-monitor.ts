import { Poll } from '../../../../../shared/async/poll.ts'
import { isConnectionLost, type Result } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import { saysVtsIsLost } from '../../../services/user-language.ts'
import { closeToasts, suppressMessages } from '../../../utils/toast.ts'
import type { VtsProblem } from '../../../vts-away/vts-away.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { PanelParts } from '../panel-parts.ts'

const checkIntervalMs = 2500

type MonitoredParts = Pick<PanelParts, 'state' | 'screen' | 'recovery' | 'entry'>

/** While VTube Studio doesn't answer, finds out why, and offers the user what helps. */
export class VtsProblemMonitor {
  /** Null while VTube Studio answers, and for the first seconds of a silence. */
  reason: PanelProblem | null = null
  readonly #parts: MonitoredParts
  readonly #poll = new Poll(checkIntervalMs, () => this.#check())
  /**
   * The current silence: when VTube Studio was first seen to run without answering, whether it was closed before, and
   * whether its API is known to be off.
   */
  #silence: { since: number; wasClosed: boolean; isApiOff: boolean } | null = null
  /** Time when VTube Studio was last known to answer. */
  #answeredAt = 0
  #isStarting = false
  /**
   * Ends the suppression of error messages. While the panel says why VTube Studio doesn't answer, they would only
   * repeat it.
   */
  #endSuppression = () => {}

  constructor(parts: MonitoredParts) {
    this.#parts = parts
  }

  /** Whether VTube Studio shows no model any more. If it only doesn't answer, it still shows one. */
  get isModelGone(): boolean {
    return this.reason !== null && ['missing', 'disk-away', 'closed', 'starting'].includes(this.reason)
  }

  /** Called at each redraw of the panel, and when the panel is closed. */
  follow(isLost: boolean): void {
    if (!isLost && this.#parts.state.isModelLive) this.#answeredAt = Date.now()
    if (this.#isStarting || isLost === (this.#silence !== null)) return
    this.#silence = isLost ? { since: Date.now(), wasClosed: false, isApiOff: false } : null
    this.reason = null
    this.#endSuppression()
    if (isLost) this.#poll.start()
    else {
      this.#poll.stop()
      closeToasts(saysVtsIsLost)
    }
  }

  /** Does what the button for opening the panel does: starts VTube Studio if it isn't running. */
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

  async #check(): Promise<void> {
    const silence = this.#silence
    const folder = modelsPage.vtsPath ?? ''
    const check = await apiService.checkVtsRunning(folder)
    const { lastFailure } = this.#parts.recovery
    if (!lastFailure || !silence || silence !== this.#silence) return
    const before = this.reason
    if (check.success) {
      const { vts_running: isRunning, vts_found: isFound, vts_disk_away: isDiskAway, vts_started_at: startedAt } = check
      if (!isRunning) Object.assign(silence, { since: Date.now(), wasClosed: true, isApiOff: false })
      if (lastFailure.code === 'VTS_API_OFF') silence.isApiOff = true
      this.reason = problemOf({
        ...silence,
        lastFailure,
        hasFolder: folder !== '' && isFound,
        isDiskAway: isDiskAway === true,
        isRunning,
        hasAnswered: startedAt !== undefined && this.#answeredAt > startedAt,
        silentFor: Date.now() - silence.since,
        runsFor: Date.now() - (startedAt ?? silence.since),
      })
    } else if (Date.now() - silence.since >= maxSilenceMs.loading) {
      // A failed check says nothing about VTube Studio: viewers may still see the model
      this.reason ??= 'failed'
    }
    if (this.reason === before) return
    this.#endSuppression()
    if (this.reason) this.#endSuppression = suppressMessages(saysVtsIsLost)
    this.#parts.screen.drawFrame()
  }
}

/** Asks for the folder of VTube Studio. False if the user cancelled. */
async function chooseOtherFolder(): Promise<boolean> {
  const before = modelsPage.vtsPath
  await modelsPage.selectVtsDirectory()
  return modelsPage.vtsPath !== before
}

/** `failed`: show the message of the last failure. */
export type PanelProblem = VtsProblem | 'failed'

export interface Silence {
  readonly lastFailure: Result
  readonly hasFolder: boolean
  /** Whether the disk with the folder is disconnected. */
  readonly isDiskAway: boolean
  readonly isRunning: boolean
  /** Whether VTube Studio has answered since its start. */
  readonly hasAnswered: boolean
  /** Whether VTube Studio was closed and started again during the silence. */
  readonly wasClosed: boolean
  readonly isApiOff: boolean
  /** Milliseconds since VTube Studio was first seen to run without answering. */
  readonly silentFor: number
  /** Milliseconds since the start of VTube Studio. */
  readonly runsFor: number
}

/** VTube Studio may not answer while it loads a model, and much longer while it starts. */
const maxSilenceMs = { loading: 15_000, starting: 90_000 }

export function problemOf(silence: Silence): PanelProblem | null {
  const { lastFailure, hasFolder, isDiskAway, isRunning, hasAnswered, wasClosed, isApiOff, silentFor, runsFor } =
    silence
  if (!hasFolder) return 'missing'
  if (!isRunning) return isDiskAway ? 'disk-away' : 'closed'
  if (lastFailure.reason === 'permission_asked') return 'asks'
  if (lastFailure.reason === 'permission_refused') return 'refused'
  if (isApiOff) return 'off'
  // VTube Studio answers, but something else fails, such as the drive for encrypted models
  if (!isConnectionLost(lastFailure)) return 'failed'
  const isApiClosed = lastFailure.reason === 'api_closed'
  if ((wasClosed || (isApiClosed && !hasAnswered)) && runsFor < maxSilenceMs.starting) return 'starting'
  if (silentFor < maxSilenceMs.loading) return null
  return isApiClosed ? 'off' : 'failed'
}

import { Poll } from '../../../../../shared/async/poll.ts'
import { apiService } from '../../../services/api-service.ts'
import { tellsOfLostVts } from '../../../services/user-language.ts'
import { closeToasts, tellElsewhere } from '../../../utils/toast.ts'
import type { VtsAway } from '../../../vts-away/vts-away.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { PanelParts } from '../panel-parts.ts'

const lookAgainMs = 2500

type AwayParts = Pick<PanelParts, 'screen' | 'recovery' | 'entry'>

/** Finds out why VTube Studio does not answer, for as long as it does not, and does what helps. */
export class PanelAway {
  /** Null while all is well, and for a silence that may soon be over. */
  reason: VtsAway | null = null
  readonly #parts: AwayParts
  readonly #poll = new Poll(lookAgainMs, () => this.#look())
  /** Since when it runs without an answer, and whether it was closed before. */
  #silence: { since: number; wasClosed: boolean } | null = null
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
    if (this.#isStarting || isLost === (this.#silence !== null)) return
    this.#silence = isLost ? { since: Date.now(), wasClosed: false } : null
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
    const { vts_running: isRunning, vts_found: isFound } = await apiService.checkVtsRunning(folder)
    if (!silence || silence !== this.#silence) return
    if (!isRunning) Object.assign(silence, { since: Date.now(), wasClosed: true })
    const before = this.reason
    this.reason = whyAway({
      lastReason: this.#parts.recovery.lastFailure?.reason,
      hasFolder: folder !== '' && isFound,
      isRunning,
      wasClosed: silence.wasClosed,
      silentFor: Date.now() - silence.since,
    })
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

export interface Silence {
  /** Of the last failure. */
  readonly lastReason: string | undefined
  readonly hasFolder: boolean
  readonly isRunning: boolean
  /** Somebody has started it since. */
  readonly wasClosed: boolean
  /** Milliseconds since it was seen to run without an answer. */
  readonly silentFor: number
}

/** While it loads a model VTube Studio can be silent for a while, and until it has started for much longer. */
const patienceMs = { loading: 15_000, starting: 90_000 }

export function whyAway({ lastReason, hasFolder, isRunning, wasClosed, silentFor }: Silence): VtsAway | null {
  if (!hasFolder) return 'missing'
  if (!isRunning) return 'closed'
  if (lastReason === 'permission_asked') return 'asks'
  if (lastReason === 'permission_refused') return 'refused'
  if (wasClosed && silentFor < patienceMs.starting) return 'starting'
  return silentFor < patienceMs.loading ? null : 'off'
}

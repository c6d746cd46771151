import type { ProgressMessage } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { PresetCalibration } from '../calibration/preset-calibration.ts'
import { downloadProgress } from '../download-progress.ts'
import { LivePresetsPage } from '../live-presets-page.ts'
import { handleShortcutKeydown } from '../shortcuts/preset-keys.ts'
import { PresetsScreen, type ScreenPlace } from './presets-screen.ts'

export interface PagePlace extends ScreenPlace {
  /** For a tab of the control panel; the launcher's page finds the panel itself. */
  readonly panel: Panel | null
  /** Whether keys are meant for the presets that are shown here. */
  hasKeys(): boolean
}

/** Without news for so long, a download that another page has begun is over, or has failed there. */
const silenceMs = 5000

/** The live presets as the user finds them in one place: drawn, and with his hands on them. */
export class PresetsPage extends LivePresetsPage {
  declare readonly view: PresetsScreen
  readonly #place: PagePlace
  readonly #life = new AbortController()
  #isBound = false
  #silence: ReturnType<typeof setTimeout> | undefined

  constructor(place: PagePlace) {
    super(page => ({ view: new PresetsScreen(page, place), fitting: new PresetCalibration(page) }), place.panel)
    this.#place = place
  }

  /** On each visit. */
  async init(): Promise<void> {
    this.#bind()
    this.view.open()
    await this.catalogue.open()
  }

  refreshLanguage(): void {
    this.view.render()
  }

  override destroy(): void {
    super.destroy()
    this.#life.abort()
    clearTimeout(this.#silence)
  }

  #bind(): void {
    if (this.#isBound) return
    this.#isBound = true
    const { signal } = this.#life
    apiService.onProgress(event => this.#followDownload(event), signal)
    window.addEventListener('account-profile-changed', () => void this.catalogue.load({ nonBlocking: true }), {
      signal,
    })
    // Before an open dialog keeps the key to itself
    const press = (event: KeyboardEvent) => void (this.#place.hasKeys() && handleShortcutKeydown(this, event))
    document.addEventListener('keydown', press, { signal, capture: true })
  }

  #followDownload(event: ProgressMessage): void {
    const shown = downloadProgress(event)
    if (!shown) return
    const { message, progress } = shown
    this.view.setLoading(true, message, { progress, nonBlocking: true })
    clearTimeout(this.#silence)
    this.#silence = setTimeout(() => this.sync.isSyncing || this.view.setLoading(false), silenceMs)
  }
}

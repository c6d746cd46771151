import type { ProgressMessage } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { PresetCalibration } from '../calibration/preset-calibration.ts'
import { downloadProgress } from '../download-progress.ts'
import { LivePresetsPage } from '../live-presets-page.ts'
import { handleShortcutKeydown } from '../shortcuts/preset-keys.ts'
import { PresetsScreen, type ScreenOptions } from './presets-screen.ts'

export interface PageOptions extends ScreenOptions {
  /** The control panel that contains this tab. Null for the launcher's page, which finds the panel itself. */
  readonly panel: Panel | null
  /** Returns true if pressed shortcuts are meant for this page. */
  acceptsShortcuts(): boolean
}

/** Milliseconds without progress after which a download of another page counts as finished or failed. */
const progressTimeoutMs = 5000

/** A page with live presets, with its view and its event handlers. */
export class PresetsPage extends LivePresetsPage {
  declare readonly view: PresetsScreen
  readonly #pageOptions: PageOptions
  readonly #lifetime = new AbortController()
  #isBound = false
  #progressTimer: ReturnType<typeof setTimeout> | undefined

  constructor(options: PageOptions) {
    super(page => ({ view: new PresetsScreen(page, options), fitting: new PresetCalibration(page) }), options.panel)
    this.#pageOptions = options
  }

  /** Called on each visit. */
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
    this.#lifetime.abort()
    clearTimeout(this.#progressTimer)
  }

  #bind(): void {
    if (this.#isBound) return
    this.#isBound = true
    const { signal } = this.#lifetime
    apiService.onProgress(event => this.#followDownload(event), signal)
    window.addEventListener('account-profile-changed', () => void this.catalogue.load({ nonBlocking: true }), {
      signal,
    })
    // Capture the event, since an open dialog would stop it
    const press = (event: KeyboardEvent) =>
      void (this.#pageOptions.acceptsShortcuts() && handleShortcutKeydown(this, event))
    document.addEventListener('keydown', press, { signal, capture: true })
  }

  #followDownload(event: ProgressMessage): void {
    const shown = downloadProgress(event)
    if (!shown) return
    const { message, progress } = shown
    this.view.setLoading(true, message, { progress, nonBlocking: true })
    clearTimeout(this.#progressTimer)
    this.#progressTimer = setTimeout(() => this.sync.isSyncing || this.view.setLoading(false), progressTimeoutMs)
  }
}

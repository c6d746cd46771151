import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import { areBackgroundsThere, type BackgroundWarmupPlan, buildBackgroundWarmupPlan } from './background-plan.ts'

/** Milliseconds until VTube Studio's list of backgrounds is checked again. */
const backgroundWarmupCacheTtlMs = 10 * 60_000

export interface WarmupResult {
  /** Domains whose lists in the control panel have changed. */
  readonly refreshDomains: readonly string[]
}

interface WarmupOptions {
  readonly presets: () => readonly LivePresetSummary[]
  readonly panel: () => Panel
  readonly installer: DependencyInstaller
  /** Called when the warm-up begins or ends. No preset can start in between. */
  readonly onChange: () => void
}

const nothingNew: WarmupResult = { refreshDomains: [] }

/** Installs the backgrounds of all presets in advance, so that VTube Studio has to restart only once for them. */
export class BackgroundWarmup {
  readonly #options: WarmupOptions
  readonly #running = new SingleFlight<WarmupResult | null>()
  #verified = { signature: '', at: 0 }

  constructor(options: WarmupOptions) {
    this.#options = options
  }

  get isRunning(): boolean {
    return this.#running.running
  }

  /**
   * Installs missing backgrounds. Resolves to null if there are no presets or the installation failed. Never rejects.
   */
  async kickoffLocalBackgroundWarmup(): Promise<WarmupResult | null> {
    if (this.#running.current) return this.#running.current
    const presets = this.#options.presets()
    if (presets.length === 0) return null
    const plan = buildBackgroundWarmupPlan(presets)
    if (plan.backgrounds.length === 0 || this.#isFresh(plan)) return nothingNew
    const task = this.#running.run(() => this.#warmUp(plan, presets))
    this.#options.onChange()
    try {
      return await task
    } finally {
      this.#options.onChange()
    }
  }

  async #warmUp(plan: BackgroundWarmupPlan, presets: readonly LivePresetSummary[]): Promise<WarmupResult | null> {
    try {
      if (await this.#isReady(plan)) return nothingNew
      const totals = await this.#options.installer.installLivePresetDependenciesForList(presets, ['backgrounds'])
      await this.#isReady(plan)
      return totals
    } catch (error) {
      console.warn('[LivePreset] local background warmup failed:', error)
      return null
    }
  }

  async #isReady(plan: BackgroundWarmupPlan): Promise<boolean> {
    const isReady = areBackgroundsThere(plan, await this.#listBackgrounds())
    if (isReady) this.#verified = { signature: plan.signature, at: Date.now() }
    return isReady
  }

  async #listBackgrounds(): Promise<readonly UnknownRecord[]> {
    const answer = await apiService.cpListBackgrounds()
    const listed = answer.success ? answer.backgrounds : this.#options.panel().getTab('backgrounds')?._backgrounds
    return (listed ?? []).map(background => ({ ...background }))
  }

  #isFresh({ signature }: BackgroundWarmupPlan): boolean {
    const age = Date.now() - this.#verified.at
    return this.#verified.signature === signature && age >= 0 && age < backgroundWarmupCacheTtlMs
  }
}

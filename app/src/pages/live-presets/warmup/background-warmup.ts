import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import { areBackgroundsThere, type BackgroundWarmupPlan, buildBackgroundWarmupPlan } from './background-plan.ts'

/** VTube Studio's own list is not asked again sooner. */
const backgroundWarmupCacheTtlMs = 10 * 60_000

export interface WarmupResult {
  /** What has changed in the control panel. */
  readonly refreshDomains: readonly string[]
}

interface WarmupParts {
  readonly presets: () => readonly LivePresetSummary[]
  readonly panel: () => Panel
  readonly installer: DependencyInstaller
  /** It has begun or ended: no preset can start meanwhile. */
  readonly onChange: () => void
}

const nothingNew: WarmupResult = { refreshDomains: [] }

/** Has the backgrounds of all presets in place before one is used: VTube Studio must restart only once for them. */
export class BackgroundWarmup {
  readonly #parts: WarmupParts
  readonly #running = new SingleFlight<WarmupResult | null>()
  #verified = { signature: '', at: 0 }

  constructor(parts: WarmupParts) {
    this.#parts = parts
  }

  get isRunning(): boolean {
    return this.#running.running
  }

  /** Null when there is no preset, or when it failed. Never rejects. */
  async kickoffLocalBackgroundWarmup(): Promise<WarmupResult | null> {
    if (this.#running.current) return this.#running.current
    const presets = this.#parts.presets()
    if (presets.length === 0) return null
    const plan = buildBackgroundWarmupPlan(presets)
    if (plan.backgrounds.length === 0 || this.#isFresh(plan)) return nothingNew
    const task = this.#running.run(() => this.#warmUp(plan, presets))
    this.#parts.onChange()
    try {
      return await task
    } finally {
      this.#parts.onChange()
    }
  }

  async #warmUp(plan: BackgroundWarmupPlan, presets: readonly LivePresetSummary[]): Promise<WarmupResult | null> {
    try {
      if (await this.#isReady(plan)) return nothingNew
      const totals = await this.#parts.installer.installLivePresetDependenciesForList(presets, ['backgrounds'])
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
    const listed = answer.success ? answer.backgrounds : this.#parts.panel().getTab('backgrounds')?._backgrounds
    return (listed ?? []).map(background => ({ ...background }))
  }

  #isFresh({ signature }: BackgroundWarmupPlan): boolean {
    const age = Date.now() - this.#verified.at
    return this.#verified.signature === signature && age >= 0 && age < backgroundWarmupCacheTtlMs
  }
}

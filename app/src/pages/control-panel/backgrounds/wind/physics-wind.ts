import { waitUntil } from '../../../../../../shared/async/exact-wait.ts'
import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../../../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../../../../../shared/records.ts'
import { isConnectionLost, isNobodyOnStage, type Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage, reasonOf } from '../../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import { numberOr } from '../../workflow/values.ts'
import {
  CP_PHYSICS_WIND_ID,
  CP_PHYSICS_WIND_SETTINGS_KEY,
  normalizedWind,
  type PhysicsWindSettings,
  stillAir,
  windNamed,
  windPayload,
} from './wind-settings.ts'

/**
 * Lets wind blow through hair and clothes of the model. VTube Studio forgets it after a moment, so it is asked for again
 * and again: until the user switches it off, or for as long as a workflow wants it.
 */
export class PhysicsWind {
  #settings = normalizedWind(cpStateStore.getUi(CP_PHYSICS_WIND_SETTINGS_KEY))
  readonly #onChange: () => void
  /** What the switch sends arrives in the order in which it was meant. */
  readonly #requests = new ExclusiveGate()
  #blowing: { readonly id: string; readonly run: AbortController } | null = null
  /** VTube Studio takes what is sent. */
  #isHeard = true

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get settings(): PhysicsWindSettings {
    return this.#settings
  }

  /** Whether the user or a package has chosen it. Nobody has chosen what equals the defaults. */
  get isSet(): boolean {
    const usual = normalizedWind({})
    return Object.entries(usual).some(([member, value]) => this.#settings[member] !== value)
  }

  get isOn(): boolean {
    return this.#blowing !== null
  }

  /** Whether viewers see it. A wind that is on waits for a VTube Studio that is away. */
  get isLive(): boolean {
    return this.isOn && this.#isHeard
  }

  save(settings: unknown): void {
    this.#settings = normalizedWind(settings)
    cpStateStore.setUi(CP_PHYSICS_WIND_SETTINGS_KEY, this.#settings)
    this.#onChange()
    const wind = this.#blowing && windNamed(this.#blowing.id, this.#settings)
    if (wind) void this.#send(wind)
  }

  async toggle(id: string): Promise<void> {
    if (this.#blowing?.id === id) return this.stop()
    this.stop({ silent: true })
    const wind = windNamed(id, this.#settings)
    if (!wind) return
    const run = new AbortController()
    this.#blowing = { id, run }
    this.#isHeard = true
    this.#onChange()
    const answer = await this.#send(wind)
    if (run.signal.aborted) return
    if (!answer.success) {
      this.#end()
      return tellOfFailure(answer)
    }
    showSuccess(i18n.t('cp.backgrounds.windStarted', { name: inUserLanguage(wind.name) }), 'stage')
    void this.#keepBlowing(id, run.signal)
  }

  /** An outage of VTube Studio is told once, and the wind comes back with it. Between two models there is nothing to tell. */
  async #keepBlowing(id: string, stop: AbortSignal): Promise<void> {
    // The user may set another one meanwhile
    const wind = () => windNamed(id, this.#settings) ?? this.#settings
    const everyMs = () => Math.max(500, wind().updateIntervalSeconds * 1000)
    for (let next = performance.now() + everyMs(); ; next = Math.max(next + everyMs(), performance.now())) {
      await waitUntil(next, stop)
      if (stop.aborted) return
      const answer = await this.#send(wind())
      if (stop.aborted) return
      const isFailure = !answer.success && !isNobodyOnStage(answer)
      if (this.#isHeard === !isFailure) continue
      this.#isHeard = !isFailure
      this.#onChange()
      if (isFailure) tellOfFailure(answer)
    }
  }

  stop({ silent = false }: { readonly silent?: boolean } = {}): void {
    const wind = windNamed(this.#blowing?.id ?? CP_PHYSICS_WIND_ID, this.#settings)
    this.#end()
    if (wind) void this.#send(wind, stillAir)
    if (!silent) showSuccess(i18n.t('cp.backgrounds.windStopped'), 'stage')
  }

  #end(): void {
    this.#blowing?.run.abort()
    this.#blowing = null
    this.#onChange()
  }

  #send(wind: PhysicsWindSettings, changes: UnknownRecord = {}): Promise<Result> {
    return this.#requests.run(() => apiService.cpPhysicsWind(windPayload(wind, changes)))
  }

  /** Blows for a while. It fades by itself when VTube Studio forgets the last request. */
  async apply(id: string, options: UnknownRecord): Promise<Result> {
    const wind = windNamed(id, this.#settings)
    if (!wind) return { success: false, error: 'physics wind preset not found' }
    const seconds = (member: 'durationSeconds' | 'updateIntervalSeconds') =>
      Math.max(0.5, numberOr(options[member] ?? wind[member], wind[member]))
    const end = performance.now() + seconds('durationSeconds') * 1000
    for (;;) {
      const answer = await apiService.cpPhysicsWind(windPayload(wind, options))
      // A silence is soon over, and another model has its own hair
      const mayGoOn = answer.success || isConnectionLost(answer) || isNobodyOnStage(answer)
      if (!mayGoOn || performance.now() >= end) return answer
      await delay(seconds('updateIntervalSeconds') * 1000)
      if (performance.now() >= end) return answer
    }
  }
}

function tellOfFailure(answer: Result): void {
  showWarning(reasonOf(answer) || i18n.t('cp.backgrounds.windStartFailed'))
}

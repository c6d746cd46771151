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
  noWind,
  type PhysicsWindSettings,
  windNamed,
  windPayload,
} from './wind-settings.ts'

/**
 * Moves the model's hair and clothes as if by wind. VTube Studio ends it after a moment, so the request is repeated
 * until the user switches the wind off, or for the duration of a workflow step.
 */
export class PhysicsWind {
  #settings = normalizedWind(cpStateStore.getUi(CP_PHYSICS_WIND_SETTINGS_KEY))
  readonly #onChange: () => void
  /** Keeps requests for on and off in order. */
  readonly #requests = new ExclusiveGate()
  #running: { readonly id: string; readonly run: AbortController } | null = null
  /** Whether VTube Studio has accepted the last request. */
  #isAccepted = true

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get settings(): PhysicsWindSettings {
    return this.#settings
  }

  /** Whether the settings differ from the defaults. */
  get isSet(): boolean {
    const defaults = normalizedWind({})
    return Object.entries(defaults).some(([member, value]) => this.#settings[member] !== value)
  }

  get isOn(): boolean {
    return this.#running !== null
  }

  /** Whether viewers see the wind. If VTube Studio doesn't answer, the wind stays on and comes back later. */
  get isLive(): boolean {
    return this.isOn && this.#isAccepted
  }

  save(settings: unknown): void {
    this.#settings = normalizedWind(settings)
    cpStateStore.setUi(CP_PHYSICS_WIND_SETTINGS_KEY, this.#settings)
    this.#onChange()
    const wind = this.#running && windNamed(this.#running.id, this.#settings)
    if (wind) void this.#send(wind)
  }

  async toggle(id: string): Promise<void> {
    if (this.#running?.id === id) return this.stop()
    this.stop({ silent: true })
    const wind = windNamed(id, this.#settings)
    if (!wind) return
    const run = new AbortController()
    this.#running = { id, run }
    this.#isAccepted = true
    this.#onChange()
    const answer = await this.#send(wind)
    if (run.signal.aborted) return
    if (!answer.success) {
      this.#end()
      return showFailure(answer)
    }
    showSuccess(i18n.t('cp.backgrounds.windStarted', { name: inUserLanguage(wind.name) }), 'stage')
    void this.#keepBlowing(id, run.signal)
  }

  /**
   * Repeats the request until `stop`. Shows one message per outage of VTube Studio, and none while it changes the
   * model.
   */
  async #keepBlowing(id: string, stop: AbortSignal): Promise<void> {
    // The user may change the settings meanwhile
    const wind = () => windNamed(id, this.#settings) ?? this.#settings
    const everyMs = () => Math.max(500, wind().updateIntervalSeconds * 1000)
    for (let next = performance.now() + everyMs(); ; next = Math.max(next + everyMs(), performance.now())) {
      await waitUntil(next, stop)
      if (stop.aborted) return
      const answer = await this.#send(wind())
      if (stop.aborted) return
      const isFailure = !answer.success && !isNobodyOnStage(answer)
      if (this.#isAccepted === !isFailure) continue
      this.#isAccepted = !isFailure
      this.#onChange()
      if (isFailure) showFailure(answer)
    }
  }

  stop({ silent = false }: { readonly silent?: boolean } = {}): void {
    const wind = windNamed(this.#running?.id ?? CP_PHYSICS_WIND_ID, this.#settings)
    this.#end()
    if (wind) void this.#send(wind, noWind)
    if (!silent) showSuccess(i18n.t('cp.backgrounds.windStopped'), 'stage')
  }

  #end(): void {
    this.#running?.run.abort()
    this.#running = null
    this.#onChange()
  }

  #send(wind: PhysicsWindSettings, changes: UnknownRecord = {}): Promise<Result> {
    return this.#requests.run(() => apiService.cpPhysicsWind(windPayload(wind, changes)))
  }

  /** Switches the wind on for the duration of a workflow step. It ends when VTube Studio drops the last request. */
  async apply(id: string, options: UnknownRecord): Promise<Result> {
    const wind = windNamed(id, this.#settings)
    if (!wind) return { success: false, error: 'physics wind preset not found' }
    const seconds = (member: 'durationSeconds' | 'updateIntervalSeconds') =>
      Math.max(0.5, numberOr(options[member] ?? wind[member], wind[member]))
    const end = performance.now() + seconds('durationSeconds') * 1000
    for (;;) {
      const answer = await apiService.cpPhysicsWind(windPayload(wind, options))
      // VTube Studio may answer again, or have a model again, before the time is up
      const mayGoOn = answer.success || isConnectionLost(answer) || isNobodyOnStage(answer)
      if (!mayGoOn || performance.now() >= end) return answer
      await delay(seconds('updateIntervalSeconds') * 1000)
      if (performance.now() >= end) return answer
    }
  }
}

function showFailure(answer: Result): void {
  showWarning(reasonOf(answer) || i18n.t('cp.backgrounds.windStartFailed'))
}

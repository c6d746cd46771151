import { delay } from '../../../../../../shared/async/time-limit.ts'
import type { Answer } from '../../../../../../shared/results.ts'
import type { ColorOverlayPreset, OverlayStatus } from '../../../../../bridge/control-panel.ts'
import { apiService } from '../../../../services/api-service.ts'
import { isVtsClosed } from '../../../../services/late-answer.ts'
import { type ColorOverlayState, isComplete, shows } from './overlay-state.ts'

export interface OverlayOptions {
  /** Time for VTube Studio to show the preset after it has answered the request. All times are milliseconds. */
  readonly timeoutMs?: number
  /** Time between two checks. */
  readonly intervalMs?: number
  readonly initialDelayMs?: number
  readonly retryDelayMs?: number
  /** False sends "off" even if the overlay is off already. */
  readonly preflightStatus?: boolean
}

export interface ShownOverlay {
  readonly success: true
  readonly confirmed: true
  /** Number of requests sent to VTube Studio. */
  readonly triggerAttempts: number
  readonly overlay: ColorOverlayState
  readonly alreadyApplied?: true
}

export interface FailedOverlay {
  readonly success: false
  readonly confirmed: false
  readonly code?: string
  readonly error?: string
  readonly triggerAttempts?: number
  /** Whether VTube Studio has answered any check. */
  readonly apiRecovered?: boolean
  readonly lastStatus?: object | null
  readonly triggerResult?: object | null
}

/**
 * Activates an overlay preset, and waits until VTube Studio shows it. After such a change VTube Studio accepts no other
 * for about 20 s and may not answer at all, so a missing answer doesn't mean failure.
 */
export async function activateOverlay(
  preset: ColorOverlayPreset,
  options: OverlayOptions = {},
): Promise<ShownOverlay | FailedOverlay> {
  const attempt = new Attempt(preset, options)
  if (!preset.on && options.preflightStatus !== false) {
    const overlay = stateIn(await apiService.cpCoStatus())
    if (overlay && shows(overlay, preset)) return { ...shown(overlay, 0), alreadyApplied: true }
  }
  const answer = await attempt.trigger()
  if (isRefusal(answer) || (!answer.success && (await isVtsClosed()))) {
    return { ...answer, success: false, confirmed: false, triggerAttempts: 1 }
  }
  const overlay = await attempt.untilShown()
  return overlay ? shown(overlay, attempt.triggers) : attempt.failedOverlay()
}

function shown(overlay: ColorOverlayState, triggerAttempts: number): ShownOverlay {
  return { success: true, confirmed: true, triggerAttempts, overlay }
}

/** Milliseconds that VTube Studio needs to close. */
const closingMs = 5000

class Attempt {
  triggers = 0
  readonly #preset: ColorOverlayPreset
  readonly #timing: ReturnType<typeof timingOf>
  #hasAnswered = false
  /** Whether VTube Studio has answered the last check. */
  #isAnswering = false
  #lastStatus: object | null = null
  #lastAnswer: object | null = null

  constructor(preset: ColorOverlayPreset, options: OverlayOptions) {
    this.#preset = preset
    this.#timing = timingOf(options)
  }

  /** Presses the preset's hotkey. Never writes the model's file, since the model would disappear while it reloads. */
  async trigger(): Promise<Answer> {
    this.triggers += 1
    const answer = await apiService.cpCoTrigger(this.#preset.id, false)
    this.#lastAnswer = answer
    return answer
  }

  /**
   * Waits until VTube Studio shows the preset. The request is repeated only if VTube Studio answers and shows something
   * else: a repetition starts the 20 s again.
   */
  async untilShown(): Promise<ColorOverlayState | null> {
    const { timeoutMs, intervalMs, initialDelayMs, retryDelayMs } = this.#timing
    const end = Date.now() + timeoutMs
    const left = () => Math.max(0, end - Date.now())
    const cooldown = Math.max(intervalMs, Math.min(20_000, Math.round(timeoutMs * 0.7)))
    const quick = Math.min(cooldown, closingMs)
    const quickOverlay = await this.#watch(quick, initialDelayMs)
    if (quickOverlay) return quickOverlay
    // VTube Studio may have been closing when the request was sent
    if (!this.#hasAnswered && (await isVtsClosed())) return null
    const overlay = await this.#watch(Math.min(left(), cooldown - quick))
    if (overlay) return overlay
    if (!this.#isAnswering) return this.#watch(left())
    if (left() <= Math.max(intervalMs, retryDelayMs)) return null
    await delay(retryDelayMs)
    return isRefusal(await this.trigger()) ? null : this.#watch(timeoutMs)
  }

  async #watch(milliseconds: number, delayMs = 0): Promise<ColorOverlayState | null> {
    await delay(delayMs)
    const end = Date.now() + milliseconds
    while (Date.now() < end) {
      const status = await apiService.cpCoStatus()
      const overlay = stateIn(status)
      this.#lastStatus = status
      this.#isAnswering = overlay !== null
      this.#hasAnswered ||= this.#isAnswering
      if (overlay && shows(overlay, this.#preset)) return overlay
      await delay(this.#timing.intervalMs)
    }
    return null
  }

  failedOverlay(): FailedOverlay {
    return {
      success: false,
      confirmed: false,
      code: 'CO_APPLY_UNCONFIRMED',
      error: '屏幕光源着色未能在限定时间内确认应用，请稍后重试',
      triggerAttempts: this.triggers,
      apiRecovered: this.#hasAnswered,
      lastStatus: this.#lastStatus,
      triggerResult: this.#lastAnswer,
    }
  }
}

export function stateIn(status: Answer<OverlayStatus>): ColorOverlayState | null {
  return status.success && isComplete(status.overlay) ? status.overlay : null
}

/** Whether VTube Studio or the backend has refused the request, instead of not answering. */
function isRefusal(answer: Answer): boolean {
  if (answer.success) return false
  const { code, reason = '', error = '' } = answer
  return /preset_not_found|invalid/i.test(`${code} ${reason}`) || /未找到预设|需要指定/.test(error)
}

function timingOf({ timeoutMs, intervalMs, initialDelayMs = 300, retryDelayMs = 200 }: OverlayOptions) {
  return {
    timeoutMs: Math.max(1, timeoutMs || 30_000),
    intervalMs: Math.max(1, intervalMs || 400),
    initialDelayMs: Math.max(0, initialDelayMs || 0),
    retryDelayMs: Math.max(0, retryDelayMs || 0),
  }
}

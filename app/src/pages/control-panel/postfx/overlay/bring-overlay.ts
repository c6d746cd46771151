import { delay } from '../../../../../../shared/async/time-limit.ts'
import type { Answer } from '../../../../../../shared/results.ts'
import type { ColorOverlayPreset, OverlayStatus } from '../../../../../bridge/control-panel.ts'
import { apiService } from '../../../../services/api-service.ts'
import { isVtsClosed } from '../../../../services/late-answer.ts'
import { type ColorOverlayState, isWhole, shows } from './overlay-state.ts'

export interface OverlayOptions {
  /** How long VTube Studio may take to show the preset once it has answered the request. Times are milliseconds. */
  readonly timeoutMs?: number
  /** Between two looks at it. */
  readonly intervalMs?: number
  readonly initialDelayMs?: number
  readonly retryDelayMs?: number
  /** False sends "off" even where it is off already. */
  readonly preflightStatus?: boolean
}

export interface ShownOverlay {
  readonly success: true
  readonly confirmed: true
  /** How often VTube Studio was asked for it. */
  readonly triggerAttempts: number
  readonly overlay: ColorOverlayState
  readonly alreadyApplied?: true
}

export interface MissedOverlay {
  readonly success: false
  readonly confirmed: false
  readonly code?: string
  readonly error?: string
  readonly triggerAttempts?: number
  /** Whether VTube Studio has told its state at all. */
  readonly apiRecovered?: boolean
  readonly lastStatus?: object | null
  readonly triggerResult?: object | null
}

/**
 * Has VTube Studio show the preset and waits until it does. After such a change it takes no other for about 20 s, and may
 * not answer at all meanwhile; so a request without an answer proves nothing.
 */
export async function bringOverlay(
  preset: ColorOverlayPreset,
  options: OverlayOptions = {},
): Promise<ShownOverlay | MissedOverlay> {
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
  return overlay ? shown(overlay, attempt.triggers) : attempt.missed()
}

function shown(overlay: ColorOverlayState, triggerAttempts: number): ShownOverlay {
  return { success: true, confirmed: true, triggerAttempts, overlay }
}

/** VTube Studio needs about this long to end. */
const closingMs = 5000

class Attempt {
  triggers = 0
  readonly #preset: ColorOverlayPreset
  readonly #timing: ReturnType<typeof timingOf>
  #hasAnswered = false
  #lastStatus: object | null = null
  #lastAnswer: object | null = null

  constructor(preset: ColorOverlayPreset, options: OverlayOptions) {
    this.#preset = preset
    this.#timing = timingOf(options)
  }

  /** Never writes the model's file: that would take the model off the picture. */
  async trigger(): Promise<Answer> {
    this.triggers += 1
    const answer = await apiService.cpCoTrigger(this.#preset.id, false)
    this.#lastAnswer = answer
    return answer
  }

  /** A second request would start the silence anew, so it is sent only while VTube Studio answers with something else. */
  async untilShown(): Promise<ColorOverlayState | null> {
    const { timeoutMs, intervalMs, initialDelayMs, retryDelayMs } = this.#timing
    const end = Date.now() + timeoutMs
    const left = () => Math.max(0, end - Date.now())
    const cooldown = Math.max(intervalMs, Math.min(20_000, Math.round(timeoutMs * 0.7)))
    const quick = Math.min(cooldown, closingMs)
    const quickOverlay = await this.#watch(quick, initialDelayMs)
    if (quickOverlay) return quickOverlay
    // It may have been closing when it was asked
    if (!this.#hasAnswered && (await isVtsClosed())) return null
    const overlay = await this.#watch(Math.min(left(), cooldown - quick))
    if (overlay) return overlay
    if (!this.#hasAnswered) return this.#watch(left())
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
      this.#hasAnswered ||= overlay !== null
      if (overlay && shows(overlay, this.#preset)) return overlay
      await delay(this.#timing.intervalMs)
    }
    return null
  }

  missed(): MissedOverlay {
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
  return status.success && isWhole(status.overlay) ? status.overlay : null
}

/** VTube Studio or the backend has said no, as opposed to nothing. */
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

import { Generation } from '../../../../shared/async/generation.ts'
import type { StreamerCheck } from '../../../../shared/letters.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'

export const ShopStreamerIdVerifyContract = Object.freeze({
  /** The only platform whose streamer IDs can be checked. */
  DOUYIN_PLATFORM: '抖音',
  /** Milliseconds after the user has left the field until the ID is checked. */
  VERIFY_DEBOUNCE_MS: 800,
  UNKNOWN_BLOCK_MESSAGE: '抖音ID 校验未通过，请确认后重试',
  PENDING_HINT: '正在验证主播ID（抖音号）…',
  OK_HINT: '✅ 主播ID 有效',
  SOFT_FAIL_HINT: '⚠️ 暂时无法验证（不影响购买，我们会人工复核）',
})
const { DOUYIN_PLATFORM, VERIFY_DEBOUNCE_MS, UNKNOWN_BLOCK_MESSAGE, PENDING_HINT, OK_HINT, SOFT_FAIL_HINT } =
  ShopStreamerIdVerifyContract

export interface StreamerIdHint {
  readonly text: string
  readonly kind: 'pending' | 'ok' | 'error' | 'soft' | ''
}

/** The form that contains the ID. Platform and ID may change while a check is running. */
export interface StreamerIdForm {
  getPlatform(): string
  getValue(): string
  /** Called when `hint` has changed. */
  redraw(): void
}

export type StreamerIdVerdict = { readonly allowed: true } | { readonly allowed: false; readonly message: string }

interface Check {
  readonly value: string
  readonly answer: Promise<StreamerCheck>
}

/** Checks whether a Douyin streamer ID exists. An order is stopped only when the ID certainly doesn't exist. */
export class ShopStreamerIdVerifier {
  hint: StreamerIdHint = noHint
  #settled: { readonly value: string; readonly answer: StreamerCheck } | undefined
  #running: Check | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #checks = new Generation()
  readonly #form: StreamerIdForm

  constructor(form: StreamerIdForm) {
    this.#form = form
  }

  /** Checks the ID after a short pause. Called when the user leaves the field. */
  scheduleCheck(): void {
    this.cancelCheck()
    this.#timer = setTimeout(() => this.check(), VERIFY_DEBOUNCE_MS)
  }

  /** Cancels the scheduled check. Called when the user returns to the field. */
  cancelCheck(): void {
    clearTimeout(this.#timer)
  }

  /** Discards all results. Called when the platform changes, since each platform has its own IDs. */
  reset(): void {
    this.cancelCheck()
    this.#checks.cancel()
    this.#settled = undefined
    this.#running = undefined
    this.#show(noHint)
  }

  async check(): Promise<void> {
    const value = this.#form.getValue().trim()
    if (!this.#isDouyin) this.reset()
    else if (!value) this.#show(noHint)
    else if (value !== this.#settled?.value) await this.#verify(value)
  }

  /** Decides whether an order may be made with this ID. Checks the ID if necessary. */
  async ensureVerified(): Promise<StreamerIdVerdict> {
    this.cancelCheck()
    const [platform, value] = [this.#form.getPlatform(), this.#form.getValue().trim()]
    if (!this.#isDouyin || !value) return { allowed: true }
    const answer = value === this.#settled?.value ? this.#settled.answer : await this.#verify(value)
    if (platform !== this.#form.getPlatform() || value !== this.#form.getValue().trim()) {
      return { allowed: false, message: i18n.t('shop.detailsChanged') }
    }
    return answer.blocking === true ? { allowed: false, message: objectionOf(answer) } : { allowed: true }
  }

  get #isDouyin(): boolean {
    return this.#form.getPlatform().trim() === DOUYIN_PLATFORM
  }

  #verify(value: string): Promise<StreamerCheck> {
    if (this.#running?.value === value) return this.#running.answer
    const answer = this.#lookUp(value)
    this.#running = { value, answer }
    this.#show({ text: PENDING_HINT, kind: 'pending' })
    return answer
  }

  async #lookUp(value: string): Promise<StreamerCheck> {
    const run = this.#checks.begin()
    const answer = await apiService.verifyDouyinStreamerId(value, { platform: DOUYIN_PLATFORM })
    if (!run.current) return answer
    this.#running = undefined
    if (this.#isDouyin && this.#form.getValue().trim() === value) {
      this.#settled = { value, answer }
      this.#show(hintFor(answer))
    }
    return answer
  }

  #show(hint: StreamerIdHint): void {
    this.hint = hint
    this.#form.redraw()
  }
}

const noHint: StreamerIdHint = { text: '', kind: '' }

function hintFor(answer: StreamerCheck): StreamerIdHint {
  if (answer.blocking === true) return { text: `❌ ${objectionOf(answer)}`, kind: 'error' }
  if (answer.valid === true) {
    const name = answer.nickname?.trim()
    return { text: name ? `${OK_HINT}：${name}` : OK_HINT, kind: 'ok' }
  }
  return answer.code === 'NOT_APPLICABLE' ? noHint : { text: SOFT_FAIL_HINT, kind: 'soft' }
}

function objectionOf({ message }: StreamerCheck): string {
  return message?.trim() || UNKNOWN_BLOCK_MESSAGE
}

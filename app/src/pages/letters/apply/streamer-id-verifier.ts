import { Generation } from '../../../../../shared/async/generation.ts'
import type { StreamerContext } from '../../../../../shared/letters.ts'
import { apiService } from '../../../services/api-service.ts'
import { letterForm } from '../letter-form.ts'
import { isDouyinPlatform } from '../platforms.ts'
import {
  idleVerifyState,
  normalizeStreamerIdVerifyResult,
  notApplicableVerifyResult,
  pendingVerifyState,
  type StreamerIdCheckState,
} from './streamer-id-check.ts'

export interface VerifierOptions {
  readonly verify: (streamerId: string, context: StreamerContext) => Promise<unknown>
  readonly debounceMs: number
  readonly onStatus: (state: StreamerIdCheckState) => void
  /** Returns the selected platform, which may change while the form is open. */
  readonly getPlatform: () => string
}

const defaults: VerifierOptions = {
  verify: (streamerId, context) => apiService.verifyDouyinStreamerId(streamerId, context),
  debounceMs: letterForm.STREAMER_ID_VERIFY_DEBOUNCE_MS,
  onStatus: () => {},
  getPlatform: () => letterForm.DEFAULT_APPLY_PLATFORM,
}

export interface GateAnswer {
  readonly allowed: boolean
  readonly code: string
  readonly message: string
}

/** Checks the streamer ID of one form. Each check costs the service something, so the same ID isn't checked twice. */
export class DouyinApplyVerifier {
  lastResult: StreamerIdCheckState | null = null
  lastValue: string | null = null
  readonly #options: VerifierOptions
  readonly #requests = new Generation()
  #timer: ReturnType<typeof setTimeout> | undefined
  #isDisposed = false

  constructor(options: Partial<VerifierOptions> = {}) {
    this.#options = { ...defaults, ...options }
  }

  get appliesToCurrentPlatform(): boolean {
    return isDouyinPlatform(this.#options.getPlatform())
  }

  /** Returns why this ID was refused. Empty when it wasn't checked or is accepted. */
  blockingMessageFor(value: string): string {
    const isKnown = this.appliesToCurrentPlatform && this.hasSettledValue(value)
    return isKnown && this.lastResult?.blocking ? this.lastResult.message : ''
  }

  hasSettledValue(value: string): boolean {
    return this.lastResult !== null && this.lastValue === value.trim()
  }

  /** Checks the ID after a short pause. Called when the user leaves the field. */
  scheduleCheck(value: string): void {
    this.clearPending()
    if (this.#isDisposed) return
    if (!this.appliesToCurrentPlatform) this.clearResult()
    else if (!this.hasSettledValue(value))
      this.#timer = setTimeout(() => this.verifyNow(value), this.#options.debounceMs)
  }

  clearPending(): void {
    clearTimeout(this.#timer)
  }

  clearResult(): void {
    this.#requests.cancel()
    this.lastValue = null
    this.lastResult = null
    this.#options.onStatus(idleVerifyState())
  }

  /** Discards all results when the platform changes, since each platform has its own IDs. */
  resetForPlatformChange(): void {
    this.clearPending()
    this.clearResult()
  }

  dispose(): void {
    this.#isDisposed = true
    this.clearPending()
  }

  /** Checks the ID now. Null when a newer check was started meanwhile. */
  async verifyNow(value: string, context: StreamerContext = {}): Promise<StreamerIdCheckState | null> {
    const streamerId = value.trim()
    if (!this.appliesToCurrentPlatform || !streamerId) {
      this.resetForPlatformChange()
      if (!this.appliesToCurrentPlatform) return notApplicableVerifyResult()
      this.lastValue = ''
      this.lastResult = idleVerifyState()
      return this.lastResult
    }
    const request = this.#requests.begin()
    this.#options.onStatus(pendingVerifyState())
    const answer = await this.#options.verify(streamerId, context).catch(error => {
      console.warn('[Douyin] 校验抖音ID 失败:', error)
    })
    if (!request.current) return null
    this.lastValue = streamerId
    this.lastResult = normalizeStreamerIdVerifyResult(answer)
    this.#options.onStatus(this.lastResult)
    return this.lastResult
  }

  /** Decides whether the application may be sent with this ID. An unchanged ID isn't checked again. */
  async gateSubmit(value: string, context: StreamerContext, isUnchanged: boolean): Promise<GateAnswer> {
    const { appliesToCurrentPlatform } = this
    if (!appliesToCurrentPlatform || isUnchanged) {
      this.resetForPlatformChange()
      return { allowed: true, code: appliesToCurrentPlatform ? 'LEGACY_UNCHANGED' : 'NOT_APPLICABLE', message: '' }
    }
    const known = this.blockingMessageFor(value)
    if (known) return { allowed: false, code: this.lastResult?.code ?? '', message: known }
    this.clearPending()
    const { blocking = false, code = '', message = '' } = (await this.verifyNow(value, context)) ?? {}
    return { allowed: !blocking, code, message }
  }
}

let active: DouyinApplyVerifier | undefined

/** Makes the verifier for a new form, and ends the verifier of the previous form. */
export function createStreamerIdVerifier(options: Partial<VerifierOptions>): DouyinApplyVerifier {
  disposeActiveStreamerIdVerifier()
  active = new DouyinApplyVerifier(options)
  return active
}

export function disposeActiveStreamerIdVerifier(): void {
  active?.dispose()
  active = undefined
}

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
  /** May change while the form is open. */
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

/** Looks up the streamer's ID of one form. Each look costs the service something, so no value is asked for twice. */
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

  /** What is known against this value; empty when there is nothing. */
  blockingMessageFor(value: string): string {
    const isKnown = this.appliesToCurrentPlatform && this.hasSettledValue(value)
    return isKnown && this.lastResult?.blocking ? this.lastResult.message : ''
  }

  hasSettledValue(value: string): boolean {
    return this.lastResult !== null && this.lastValue === value.trim()
  }

  /** The user has left the field. */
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

  /** What is known about one platform's ID says nothing about another's. */
  resetForPlatformChange(): void {
    this.clearPending()
    this.clearResult()
  }

  dispose(): void {
    this.#isDisposed = true
    this.clearPending()
  }

  /** Null when a newer question has overtaken this one. */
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

  /** The last word before the letter is sent. An ID that stays as it was is never questioned again. */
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

/** The page has one form at a time, and no check of an earlier one may follow. */
export function createStreamerIdVerifier(options: Partial<VerifierOptions>): DouyinApplyVerifier {
  disposeActiveStreamerIdVerifier()
  active = new DouyinApplyVerifier(options)
  return active
}

export function disposeActiveStreamerIdVerifier(): void {
  active?.dispose()
  active = undefined
}

import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { InteractionLock } from '../panel.ts'

const countdownMs = 250
const warningMs = 1200

interface HeldLock {
  readonly token: string
  readonly reason: string
  readonly message: string
  readonly detail: string
  readonly isSilent: boolean
  /** Time at which it lapses, Infinity for never. */
  readonly until: number
  warnedAt: number
}

/** Keeps the user's hands off the cards while a long action runs. The newest lock counts. */
export class InteractionGate {
  readonly #onChange: () => void
  #lock: HeldLock | null = null
  #countdown: ReturnType<typeof setInterval> | undefined

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  lockInteractions({ reason, message, detail = '', silent = false, durationMs }: InteractionLock = {}): string {
    const duration = Math.max(0, Number(durationMs) || 0)
    const token = `lock_${Date.now()}_${randomDigits()}`
    this.#lock = {
      token,
      reason: reason || 'busy',
      message: message || i18n.t('cp.interactionDefault'),
      detail,
      isSilent: silent,
      until: duration > 0 ? Date.now() + duration : Number.POSITIVE_INFINITY,
      warnedAt: 0,
    }
    clearInterval(this.#countdown)
    if (duration > 0) this.#countdown = setInterval(() => this.isInteractionLocked() && this.#onChange(), countdownMs)
    this.#onChange()
    return token
  }

  /** Without a token any lock ends; with one only its own. */
  clearInteractionLock(token?: string): void {
    if (!this.#lock || (token && token !== this.#lock.token)) return
    this.#lock = null
    clearInterval(this.#countdown)
    this.#onChange()
  }

  isInteractionLocked(): boolean {
    if (this.#lock && Date.now() >= this.#lock.until) this.clearInteractionLock()
    return this.#lock !== null
  }

  /** What the panel says about the lock, or null without one. */
  get notice(): { readonly title: string; readonly detail: string } | null {
    if (!this.#lock) return null
    const { message, detail } = this.#lock
    return { title: message, detail: detail || this.#timeLeft() || i18n.t('cp.pleaseWait') }
  }

  /** Tells why a click did nothing. */
  announce(): void {
    const lock = this.#lock
    if (!lock || lock.isSilent || Date.now() - lock.warnedAt < warningMs) return
    lock.warnedAt = Date.now()
    const time = this.#timeLeft()
    showWarning(time ? `${lock.message} (${time})` : lock.message)
  }

  /** Empty for a lock that does not lapse. */
  #timeLeft(): string {
    const seconds = Math.ceil(((this.#lock?.until ?? 0) - Date.now()) / 1000)
    return seconds > 0 && Number.isFinite(seconds) ? i18n.t('cp.estimatedSeconds', { seconds }) : ''
  }
}

function randomDigits(): string {
  return Math.floor(Math.random() * 0x1000000)
    .toString(16)
    .padStart(6, '0')
}

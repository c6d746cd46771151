import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { InteractionLock } from '../panel.ts'

const countdownMs = 250
const warningMs = 1200

interface ActiveLock {
  readonly token: string
  readonly reason: string
  readonly message: string
  readonly detail: string
  readonly isSilent: boolean
  /** Time when the lock expires. Infinity for never. */
  readonly until: number
  warnedAt: number
}

/** Blocks clicks on cards during a long action. A new lock replaces the previous one. */
export class InteractionGate {
  readonly #onChange: () => void
  #lock: ActiveLock | null = null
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

  /** Ends the lock. With a token, only the lock with this token. */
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

  /** The text that the panel shows about the lock. Null without a lock. */
  get notice(): { readonly title: string; readonly detail: string } | null {
    if (!this.#lock) return null
    const { message, detail } = this.#lock
    return { title: message, detail: detail || this.#timeLeft() || i18n.t('cp.pleaseWait') }
  }

  /** Shows a warning that explains why a click had no effect. */
  announce(): void {
    const lock = this.#lock
    if (!lock || lock.isSilent || Date.now() - lock.warnedAt < warningMs) return
    lock.warnedAt = Date.now()
    const time = this.#timeLeft()
    showWarning(time ? `${lock.message} (${time})` : lock.message)
  }

  /** Empty for a lock that doesn't expire. */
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

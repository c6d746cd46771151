import { Poll } from '../../../../shared/async/poll.ts'
import type { PaidOrder } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'

export interface PaymentListener {
  /** Null when the shop has the money but gives nothing to download with. */
  onPaid(order: PaidOrder | null): void
  onExpired(): void
}

const interval = 5000
const mostChecks = 180

/** Asks the shop whether an order is paid, for a quarter of an hour. Nothing is heard of it once it is stopped. */
export class PaymentWatch {
  readonly #sessionToken: string
  readonly #listener: PaymentListener
  readonly #poll = new Poll(interval, () => this.#check())
  readonly #start = setTimeout(() => this.#poll.start(), interval)
  #checks = 0
  #isOver = false

  constructor(sessionToken: string, listener: PaymentListener) {
    this.#sessionToken = sessionToken
    this.#listener = listener
  }

  stop(): void {
    this.#isOver = true
    clearTimeout(this.#start)
    this.#poll.stop()
  }

  async #check(): Promise<void> {
    this.#checks += 1
    if (this.#checks > mostChecks) return this.#expire()
    const { status, result } = await apiService.shopCheckPayment(this.#sessionToken)
    if (this.#isOver) return
    if (status === 'expired') this.#expire()
    if (status !== 'paid') return
    this.stop()
    this.#listener.onPaid(result?.result ?? result ?? null)
  }

  #expire(): void {
    this.stop()
    this.#listener.onExpired()
  }
}

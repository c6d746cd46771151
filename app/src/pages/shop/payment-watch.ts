import { Poll } from '../../../../shared/async/poll.ts'
import type { PaidOrder } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'

export interface PaymentListener {
  /** Called when the order is paid. `order` is null when the shop gives no order number for the download. */
  onPaid(order: PaidOrder | null): void
  /** Called when the order has expired. The checks continue, since the buyer may have paid shortly before. */
  onExpired(): void
  /** Called after each check that found no payment. */
  onUnpaid(): Promise<void>
}

const interval = 5000
const maxChecks = 180
/** After the order has expired, only one of this many checks is made. */
const lateCheckRatio = 12

/** Asks the shop whether an order is paid, often at first and rarely after the order has expired. */
export class PaymentWatch {
  readonly #sessionToken: string
  readonly #listener: PaymentListener
  readonly #poll = new Poll(interval, () => this.#check())
  readonly #start = setTimeout(() => this.#poll.start(), interval)
  #checks = 0
  #isExpired = false
  #isOver = false

  constructor(sessionToken: string, listener: PaymentListener) {
    this.#sessionToken = sessionToken
    this.#listener = listener
  }

  /** Starts at once, without leaving the buyer time to pay. */
  start(): void {
    this.#poll.start()
  }

  stop(): void {
    this.#isOver = true
    clearTimeout(this.#start)
    this.#poll.stop()
  }

  async #check(): Promise<void> {
    this.#checks += 1
    if (this.#checks > maxChecks) this.#expire()
    if (this.#isExpired && this.#checks % lateCheckRatio > 0) return
    const { status, result } = await apiService.shopCheckPayment(this.#sessionToken)
    if (this.#isOver) return
    if (status === 'expired') this.#expire()
    if (status !== 'paid') return this.#listener.onUnpaid()
    this.stop()
    this.#listener.onPaid(result?.result ?? result ?? null)
  }

  #expire(): void {
    if (this.#isExpired) return
    this.#isExpired = true
    this.#listener.onExpired()
  }
}

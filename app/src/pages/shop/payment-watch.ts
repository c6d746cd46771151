import { Poll } from '../../../../shared/async/poll.ts'
import type { PaidOrder } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'

export interface PaymentListener {
  /** Null when the shop has the money but gives nothing to download with. */
  onPaid(order: PaidOrder | null): void
  /** Nobody should pay any more. Who has paid before is still waited for. */
  onExpired(): void
  /** The shop was asked and knows of no payment yet. */
  onUnpaid(): Promise<void>
}

const interval = 5000
const mostChecks = 180
/** Afterwards one of so many is left. */
const rarely = 12

/** Asks the shop whether an order is paid: often for a quarter of an hour, then each minute. Silent once it is stopped. */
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

  stop(): void {
    this.#isOver = true
    clearTimeout(this.#start)
    this.#poll.stop()
  }

  async #check(): Promise<void> {
    this.#checks += 1
    if (this.#checks > mostChecks) this.#expire()
    if (this.#isExpired && this.#checks % rarely > 0) return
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

import type { PaymentInfo } from '../../../../shared/shop.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'

const key = 'shop_orders_with_letter'
const maxNumbers = 200

/**
 * Remembers that an order includes an authorisation letter. The shop's list of purchases doesn't contain this, and the
 * buyer may close the launcher before paying.
 */
export function rememberLetterOrder({ order_id, out_trade_no }: PaymentInfo): void {
  const numbers = [order_id, out_trade_no].filter(Boolean)
  const others = letterOrders().filter(number => !numbers.includes(number))
  writeStored(key, [...numbers, ...others].slice(0, maxNumbers))
}

export function comesWithLetter(orderNumber: string): boolean {
  return letterOrders().includes(orderNumber)
}

function letterOrders(): readonly string[] {
  const stored = readStored(key)
  return Array.isArray(stored) ? stored.map(String) : []
}

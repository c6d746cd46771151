import { isRecord } from '../../shared/records.ts'
import { ordersIn } from '../letters/user-info.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'

const storedIn = 'shop_orders.json'
const most = 200

/** Orders made on this computer, paid or not: so a purchase is found again without an account. */
export async function knownOrders(vtsFolder: string): Promise<readonly string[]> {
  return [...new Set([...ordersOf(await readStateFile(storedIn)), ...(await ordersIn(vtsFolder))])]
}

export async function rememberShopOrder(order: string | undefined): Promise<void> {
  if (!order) return
  await changeStateFile(storedIn, stored => {
    const others = ordersOf(stored).filter(other => other !== order)
    return { orders: [order, ...others].slice(0, most) }
  })
}

function ordersOf(stored: unknown): string[] {
  const orders = isRecord(stored) && Array.isArray(stored.orders) ? stored.orders : []
  return orders.filter(order => typeof order === 'string')
}

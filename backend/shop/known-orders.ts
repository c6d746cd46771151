import { isRecord } from '../../shared/records.ts'
import type { ShopPurchase } from '../../shared/shop.ts'
import { modelsIn, ordersIn, rememberOrder } from '../letters/user-info.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'

/** How a model's order is named in the list of the user's models. */
export const boughtIn = '启动器-商城'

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

/** Whoever left before the payment was seen finds the model's letter all the same. */
export async function rememberPurchases(vtsFolder: string, purchases: readonly ShopPurchase[]): Promise<void> {
  const madeHere = ordersOf(await readStateFile(storedIn))
  const models = await modelsIn(vtsFolder)
  for (const { order_id, out_trade_no, character_name, product_name } of purchases) {
    const character = character_name || product_name || ''
    const order = madeHere.find(made => made === order_id || made === out_trade_no)
    if (!order || models.includes(character)) continue
    await rememberOrder(vtsFolder, { character, order: { order_id: order, where_buy: boughtIn }, streamer: {} })
  }
}

function ordersOf(stored: unknown): string[] {
  const orders = isRecord(stored) && Array.isArray(stored.orders) ? stored.orders : []
  return orders.filter(order => typeof order === 'string')
}

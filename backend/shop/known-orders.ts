import { recordOf, valuesIn } from '../../shared/records.ts'
import type { ShopPurchase } from '../../shared/shop.ts'
import { ordersIn, rememberOrder } from '../letters/user-info.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'

/** Stored as `where_buy` of orders that were made in the launcher. */
export const launcherShop = '启动器-商城'

const ordersFile = 'shop_orders.json'
const maxOrders = 200

/** Returns all orders made on this computer, paid or not: without an account the shop needs their numbers. */
export async function knownOrders(vtsFolder: string): Promise<readonly string[]> {
  return [...new Set([...ordersOf(await readStateFile(ordersFile)), ...(await ordersIn(vtsFolder))])]
}

export async function rememberShopOrder(order: string): Promise<void> {
  await changeStateFile(ordersFile, stored => {
    const others = ordersOf(stored).filter(other => other !== order)
    return { orders: [order, ...others].slice(0, maxOrders) }
  })
}

/** Adds paid orders to `user_info.json`, in case the buyer closed the launcher before the payment arrived. */
export async function rememberPurchases(vtsFolder: string, purchases: readonly ShopPurchase[]): Promise<void> {
  const localOrders = ordersOf(await readStateFile(ordersFile))
  const known = await ordersIn(vtsFolder)
  for (const { order_id = '', out_trade_no = '', character_name, product_name } of purchases) {
    const isSame = (order: string) => order !== '' && [order_id, out_trade_no].includes(order)
    const order = localOrders.find(isSame)
    if (!order || known.some(isSame)) continue
    const character = character_name || product_name || ''
    await rememberOrder(vtsFolder, { character, order: { order_id: order, where_buy: launcherShop }, streamer: {} })
  }
}

function ordersOf(stored: unknown): string[] {
  const orders = valuesIn(recordOf(stored).orders)
  return orders.filter(order => typeof order === 'string')
}

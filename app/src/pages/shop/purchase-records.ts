import type { Answer } from '../../../../shared/results.ts'
import type { ShopPurchase } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'

/** Loads the user's purchases from the shop. After a failure it is unknown whether something was bought. */
export async function syncRemotePurchases(): Promise<Answer<{ readonly hasNew: boolean }>> {
  const answer = await apiService.shopGetPurchases()
  if (!answer.success) return answer
  return { success: true, hasNew: answer.purchases.map(rememberPurchase).includes(true) }
}

/** Stores a purchase from the shop. True when it is new on this computer. */
function rememberPurchase(purchase: ShopPurchase): boolean {
  const { product_id: id, order_id, out_trade_no = '', character_name, product_name, paid_at = '' } = purchase
  if (!id) return false
  const earlier = configService.getPurchasedProduct(id)
  configService.savePurchasedProduct(id, {
    order_id: order_id || out_trade_no,
    out_trade_no,
    character_name: character_name || product_name || '',
    product_name: product_name || character_name || '',
    remoteSynced: true,
    paid_at,
    // The shop's list doesn't contain whether a letter belongs to the order
    ...(earlier?.isDouyin === undefined ? {} : { isDouyin: earlier.isDouyin }),
  })
  return earlier === undefined
}

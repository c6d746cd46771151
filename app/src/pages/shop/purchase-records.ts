import type { ShopPurchase } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'

/** Takes over what the shop knows of the user's purchases. True when one is new here. */
export async function syncRemotePurchases(): Promise<boolean> {
  const answer = await apiService.shopGetPurchases()
  if (!answer.success) return false
  return answer.purchases.map(rememberPurchase).includes(true)
}

/** True when this computer did not know of it. */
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
    // Only the payment knew whether a letter came with it
    ...(earlier?.isDouyin === undefined ? {} : { isDouyin: earlier.isDouyin }),
  })
  return earlier === undefined
}

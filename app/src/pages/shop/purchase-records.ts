import { firstFilledText } from '../../../../shared/records.ts'
import type { Answer } from '../../../../shared/results.ts'
import type { ShopProduct, ShopPurchase } from '../../../../shared/shop.ts'
import { apiService } from '../../services/api-service.ts'
import { configService, type PurchaseRecord } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'

export interface ShownProduct extends ShopProduct {
  /** True for a purchase that the shop no longer lists. */
  readonly isDelisted?: boolean
}

/** Returns the user's purchase of a product, unless the shop has answered that there is none, as after a refund. */
export function purchaseOf(productId: string | number): PurchaseRecord | undefined {
  const record = configService.getPurchasedProduct(productId)
  return record?.isNotFound ? undefined : record
}

/** Remembers that the shop doesn't know of a purchase, so that the user can buy the product again. */
export function markNotFound(productId: string | number): void {
  configService.savePurchasedProduct(productId, { ...configService.getPurchasedProduct(productId), isNotFound: true })
}

/** Returns all purchases that are missing in the shop's list. The shop still delivers them. */
export function delistedPurchases(listed: readonly ShopProduct[]): readonly ShownProduct[] {
  const ids = new Set(listed.map(({ product_id }) => String(product_id).trim()))
  const others = Object.entries(configService.getPurchasedProducts()).filter(([id]) => !ids.has(id))
  return others.map(([id, { product_name, character_name }]) => ({
    product_id: id,
    product_name: firstFilledText(product_name, character_name, i18n.t('shop.boughtModel')),
    character_name: firstFilledText(character_name, product_name),
    isDelisted: true,
  }))
}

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
  const isNew = purchaseOf(id) === undefined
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
  return isNew
}

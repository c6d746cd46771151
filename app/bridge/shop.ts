import type { Answer } from '../../shared/answers.ts'
import type {
  ModelDelivery,
  ModelDownload,
  OrderCodeSent,
  OrderCreated,
  PaymentState,
  ProductDetail,
  ProductList,
  PurchaseList,
  ShopOrder,
} from '../../shared/shop.ts'
import { positional } from './request.ts'

export const shopRequests = {
  shopGetProducts: positional<[], ProductList>(),
  shopGetProductDetail: positional<[productId: string | number], ProductDetail>(),
  /** Those of the account, and those that were ordered on this computer. */
  shopGetPurchases: positional<[], PurchaseList>(),
  shopInitPayment: positional<[order: ShopOrder], OrderCreated>(),
  shopCheckPayment: positional<[sessionToken: string], PaymentState>(),
  /** Its progress events have the scope `shop_model` and the product's id as `packageId`. */
  shopDownloadModel: positional<[purchase: ModelDownload], ModelDelivery>(),
  shopSendEmailCode: positional<[userEmail: string, locale: string], OrderCodeSent>(),
  shopVerifyEmailCode: positional<[captchaId: string, code: string], Answer>(),
}

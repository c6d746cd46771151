/*
 * Turns the page's shop calls into backend commands. Each row gives `command` a command name and,
 * where there is something to send, a function that builds the snake_case record from the page's
 * arguments. `table.ts` spreads this object into the table of all requests, so its keys are the
 * names that the page calls. The type parameters bind callers at compile time and check nothing at
 * run time.
 */
import type { Answer } from '../../shared/results.ts'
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
import { command } from './command-request.ts'

/**
 * `undefined` in place of a payload function selects the default, an empty record, so that options
 * can follow it. Missing values are settled here: an empty `platform` becomes `other`, an empty
 * locale becomes `zh-CN`, and `is_douyin` is left out unless it is set.
 */
export const shopRequests = {
  shopGetProducts: command<[], ProductList>('shop-list'),
  shopGetProductDetail: command<[productId: string | number], ProductDetail>('shop-detail', product_id => ({
    product_id,
  })),
  /** Lists the purchases of the account and those made on this computer. */
  shopGetPurchases: command<[], PurchaseList>('shop-purchases', undefined, { fallback: { purchases: [] } }),
  shopInitPayment: command<[order: ShopOrder], OrderCreated>('shop-init-payment', order => ({
    product_id: order.productId,
    payment_method: order.paymentMethod,
    platform: order.platform || 'other',
    user_email: order.userEmail,
    streamer_name: order.streamerName,
    streamer_id: order.streamerId,
    party_name: order.partyName || '',
  })),
  shopCheckPayment: command<[sessionToken: string], PaymentState>(
    'shop-check-payment',
    session_token => ({ session_token }),
    { fallback: { status: 'error' }, timeoutMs: 35_000 },
  ),
  /** The download's progress events have the scope `shop_model` and the product's id as `packageId`. */
  shopDownloadModel: command<[purchase: ModelDownload], ModelDelivery>('shop-download', purchase => ({
    product_id: purchase.productId,
    character: purchase.characterName,
    order_id: purchase.orderId,
    product_name: purchase.productName,
    ...(purchase.isDouyin ? { is_douyin: true } : {}),
  })),
  shopSendEmailCode: command<[userEmail: string, locale: string], OrderCodeSent>(
    'shop-send-code',
    (user_email, locale) => ({ user_email, locale: String(locale || 'zh-CN') }),
  ),
  shopVerifyEmailCode: command<[captchaId: string, code: string], Answer>('shop-verify-code', (captcha_id, code) => ({
    captcha_id,
    code,
  })),
}

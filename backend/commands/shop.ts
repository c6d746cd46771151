/*
 * Commands of the shop, from listing products through ordering and payment to the download. They
 * all send their request through post, which adds the session and checks the answer against a
 * schema. Order numbers link them: ordering, paying and listing purchases store numbers locally,
 * and the purchase list and the download send known numbers to the shop, which can then recognise
 * a buyer without an account.
 */
import * as v from 'valibot'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import type {
  ModelDelivery,
  OrderCodeSent,
  OrderCreated,
  PaymentState,
  ProductDetail,
  ProductList,
  PurchaseList,
} from '../../shared/shop.ts'
import { readSession } from '../account/session.ts'
import { rememberOrder } from '../letters/user-info.ts'
import { ask } from '../services/ask.ts'
import { logFailure, serviceCommand } from '../services/command.ts'
import { ServiceFailure } from '../services/failures.ts'
import { confirmed, optional, text } from '../services/shapes.ts'
import { knownOrders, launcherShop, rememberPurchases, rememberShopOrder } from '../shop/known-orders.ts'
import { deliverModel, requireVtsFolder } from '../shop/model-delivery.ts'
import { list, offer, paidOrder, paymentInfo, product, purchase } from '../shop/records.ts'

export const shopList = serviceCommand<ProductList>(() => post('products', {}, v.object({ products: list(product) })))

export const shopDetail = serviceCommand<ProductDetail>(({ args }) =>
  post('product', { product_id: args.text('product_id') }, v.object({ product })),
)

/**
 * knownOrders runs first and may throw, for example when the user's list is locked; then the shop
 * isn't asked, instead of being asked with only some of the orders. The second argument gives a
 * failed answer the empty list that the page reads.
 */
export const shopPurchases = serviceCommand<PurchaseList>(
  async context => {
    const { vtsFolder } = context.args
    const orders = await knownOrders(vtsFolder)
    const answer = await post('purchases', { orders }, v.object({ purchases: list(purchase) }))
    await logFailure(context, rememberPurchases(vtsFolder, answer.purchases))
    return answer
  },
  { purchases: [] },
)

/**
 * Creates an order. Fails when it has no number or the number can't be stored: without an account the shop finds a
 * purchase by this number only, and the buyer would pay again.
 */
export const shopInitPayment = serviceCommand<OrderCreated>(async ({ args }) => {
  const order = Object.fromEntries(orderMembers.map(name => [name, args.text(name)]))
  const answer = await post('order', order, v.object({ payment_info: paymentInfo }))
  const { order_id, out_trade_no } = answer.payment_info
  // Uses || so that an empty order_id also falls back: '' and 'A1' give 'A1'. If both are empty,
  // the command fails before the page gets any payment_info.
  const number = order_id || out_trade_no
  if (!number) throw new ServiceFailure('notUnderstood')
  // Awaited without logFailure, so a failed write, as on a full disk, fails the whole command.
  await rememberShopOrder(number)
  return answer
})
/**
 * Names both the arguments that are read and the members that are sent, so a name added here must
 * exist on both sides.
 */
const orderMembers = [
  'product_id',
  'payment_method',
  'platform',
  'user_email',
  'streamer_name',
  'streamer_id',
  'party_name',
]

const paymentState = v.object({
  status: text,
  result: optional(paidOrder),
  character_name: optional(v.string()),
  streamer: optional(v.record(v.string(), v.string())),
})

export const shopCheckPayment = serviceCommand<PaymentState>(
  async context => {
    const { args } = context
    const content = { session_token: args.text('session_token') }
    const { status, result, character_name = '', streamer = {} } = await post('payment', content, paymentState)
    if (status === 'paid') {
      // A paid answer may come without a result. The number is then '' and the status is still
      // reported as paid.
      const order = { order_id: result?.order_id || result?.out_trade_no || '', where_buy: launcherShop }
      await logFailure(context, rememberOrder(args.vtsFolder, { character: character_name, order, streamer }))
    }
    return { success: true, status, ...(result ? { result } : {}) }
  },
  { status: 'error' },
)

export const shopDownload = serviceCommand<ModelDelivery>(async context => {
  const { args } = context
  const [character, order_id] = [args.text('character'), args.text('order_id')]
  const wanted = { product_id: args.text('product_id'), character, order_id, with_letter: args.flag('is_douyin') }
  // Stops before the shop is asked or anything is stored if the folder isn't there.
  requireVtsFolder(args.vtsFolder)
  // A given number is enough; the known orders are gathered only when the page has none.
  const orders = order_id ? [] : await knownOrders(args.vtsFolder)
  const offered = await post('download', { ...wanted, orders }, offer)
  const order = { order_id, where_buy: launcherShop }
  // Remembered before the delivery, so the order is kept even if the download then breaks.
  await logFailure(context, rememberOrder(args.vtsFolder, { character, order, streamer: {} }))
  if ('cloud_disk' in offered) {
    const onCloudDisk = { download_type: 'external_link', ...offered.cloud_disk }
    // The link members appear twice, at the top level and under download_info.
    return { success: true, ...onCloudDisk, download_info: onCloudDisk }
  }
  const members = { scope: 'shop_model', packageId: wanted.product_id } as const
  await deliverModel(offered.file, args.vtsFolder, progress => context.progress({ ...members, ...progress }))
  return { success: true }
})

export const shopSendCode = serviceCommand<OrderCodeSent>(({ args }) =>
  post(
    'send-code',
    { user_email: args.text('user_email'), locale: args.text('locale') },
    v.object({ captcha_id: text }),
  ),
)

export const shopVerifyCode = serviceCommand<Answer>(({ args }) =>
  post('confirm-code', { captcha_id: args.text('captcha_id'), code: args.text('code') }, v.object(confirmed)),
)

async function post<Members extends object>(
  request: string,
  content: UnknownRecord,
  answer: v.GenericSchema<unknown, Members>,
) {
  return ask({ service: 'shop', request, content, answer, session: await readSession() })
}

import type { Result } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { shopRequests } from '../bridge/shop.ts'
import type { BackendArguments } from '../lib/python-bridge.ts'
import { askBackend, orRefusal } from '../lib/service-answer.ts'
import { state } from '../lib/shared.ts'

export function register(): void {
  registerHandlers(shopRequests, {
    shopGetProducts: () => ask('shop-list', () => ({})),
    shopGetProductDetail: productId => ask('shop-detail', () => ({ product_id: productId })),
    shopGetPurchases: () => ask('shop-purchases', () => ({}), { purchases: [] }),
    shopInitPayment: order =>
      ask('shop-init-payment', () => ({
        product_id: order.productId,
        payment_method: order.paymentMethod,
        platform: order.platform || 'other',
        user_email: order.userEmail,
        streamer_name: order.streamerName,
        streamer_id: order.streamerId,
        party_name: order.partyName || '',
      })),
    shopCheckPayment: sessionToken =>
      orRefusal(
        'shop-check-payment',
        () => {
          const options = { timeoutMs: 35_000, reasonIn: ['error'] } as const
          return askBackend('shop-check-payment', withFolder({ session_token: sessionToken }), options)
        },
        { status: 'error' },
      ),
    shopDownloadModel: purchase =>
      ask('shop-download', () => ({
        product_id: purchase.productId,
        character: purchase.characterName,
        order_id: purchase.orderId,
        product_name: purchase.productName,
        ...(purchase.isDouyin ? { is_douyin: true } : {}),
      })),
    shopSendEmailCode: (userEmail, locale) =>
      ask('shop-send-code', () => ({ user_email: userEmail, locale: String(locale || 'zh-CN') })),
    shopVerifyEmailCode: (captchaId, code) => ask('shop-verify-code', () => ({ captcha_id: captchaId, code })),
  })
}

/** The arguments are made inside, so that a page that forgets its record hears of it in an answer. */
function ask<Reply extends Result, Members extends object = object>(
  command: string,
  args: () => BackendArguments,
  membersOfFailure: Members = {} as Members,
) {
  return orRefusal(command, () => askBackend<Reply>(command, withFolder(args())), membersOfFailure)
}

/** The shop has no use for the drive letter. */
function withFolder(args: BackendArguments): BackendArguments {
  return { vts: state.currentVtsRoot || null, ...args }
}

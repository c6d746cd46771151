/*
 * Simulates a shop in which orders are placed, paid, listed and downloaded. A buyer first proves a
 * mail address by code or session, then places an order, which stays open until it is paid or
 * expires. Payment sends a notice and can add an approved letter, and paid orders then open the
 * download. Orders and proved addresses live in an object from the storage that is changed in
 * place, so it must not be replaced by a copy.
 */
import { randomInt } from 'node:crypto'
import type { Accounts } from './accounts.ts'
import { type Letters, needsLetter } from './letters.ts'
import { type MailCodes, newToken } from './mail-codes.ts'
import type { ModelFiles } from './model-files.ts'
import { type Product, products } from './products.ts'
import { Refusal, type Service, type ServiceRequest } from './service.ts'
import type { ServiceStorage } from './service-storage.ts'

export interface Order {
  readonly id: string
  readonly productId: number
  readonly mail: string
  readonly platform: string
  readonly method: string
  readonly amount: number
  readonly streamer: { readonly streamer_name: string; readonly streamer_id: string; readonly party_name: string }
  /** Identifies the payment in requests about its state. */
  readonly token: string
  /**
   * An open order becomes paid or expired, and a paid one can become refunded. No method leads
   * back to open.
   */
  state: 'open' | 'paid' | 'expired' | 'refunded'
  /**
   * Empty until the order is paid, then an ISO time.
   */
  paidAt: string
}

interface Parts {
  readonly memory: ServiceStorage
  readonly codes: MailCodes
  readonly accounts: Accounts
  readonly letters: Letters
  readonly files: ModelFiles
}

const codePurpose = '订单邮箱验证码'

export class Shop implements Service {
  readonly settings = ['QUOREL_SHOP_SERVICE']
  readonly products = products
  /** Ids of products that are no longer sold. The shop still delivers them to their buyers. */
  readonly delisted = new Set<number>()
  /** False to leave out the credential for the download of paid orders. */
  givesCredentials = true
  readonly #parts: Parts
  readonly #state: { orders: Order[]; provedMails: string[] }

  constructor(parts: Parts) {
    this.#parts = parts
    // Stored orders replace the empty lists given here. The storage keeps this same object and
    // writes it on saving, so methods push into its arrays.
    this.#state = parts.memory.part('shop', { orders: [], provedMails: [] })
  }

  /**
   * These functions are created before the constructor's body runs. They may use `#parts` and
   * `#state` because they read them when a request comes in.
   */
  readonly requests: Service['requests'] = {
    products: ({ origin }) => ({ products: this.#listedProducts.map(product => listed(product, origin)) }),
    product: ({ content, origin }) => {
      const product = this.#product(content.product_id, this.#listedProducts)
      return { product: { ...listed(product, origin), product_desc: product.description, detail_images: [] } }
    },
    'send-code': ({ content }) => ({ captcha_id: this.#parts.codes.send(String(content.user_email), codePurpose) }),
    'confirm-code': ({ content }) => {
      // An address may be listed twice, which does no harm, since the list is only asked whether
      // it includes an address.
      this.#state.provedMails.push(this.#parts.codes.confirm(content.captcha_id, codePurpose, content.code))
      return {}
    },
    order: request => {
      const order = this.#order(request)
      // Nobody needs to visit the payment page for a free order. `pay` finds it, because `#order`
      // returns an order that is still open.
      if (order.amount === 0) this.pay(order.id)
      return { payment_info: this.#paymentOf(order, request.origin) }
    },
    payment: ({ content }) => {
      const order = this.orders.find(({ token }) => token === content.session_token)
      if (!order) throw new Refusal('支付会话不存在', 'PAYMENT_UNKNOWN')
      // A refunded order is reported as expired too, since anything but open and paid falls into
      // the last case.
      if (order.state !== 'paid') return { status: order.state === 'open' ? 'pending' : 'expired' }
      // Without credentials the member is undefined, so `JSON.stringify` leaves it out of the
      // answer.
      const result = this.givesCredentials ? { order_id: order.id, out_trade_no: `T${order.id}` } : undefined
      const streamer = order.streamer.streamer_name ? { ...order.streamer, mail: order.mail } : {}
      return { status: 'paid', result, character_name: this.#product(order.productId).name, streamer }
    },
    purchases: request => ({ purchases: this.#purchasesOf(request).map(order => this.#purchase(order)) }),
    download: async request => {
      // The search covers all products, not just the listed ones, so that buyers can still
      // download a delisted product.
      const product = this.#product(request.content.product_id)
      const isBought = this.#purchasesOf(request).some(order => order.productId === product.id)
      if (!isBought) throw new Refusal('没有找到该商品的购买记录，请核对订单或登录购买时的账号', 'NOT_PURCHASED')
      const { delivery, name } = product
      if ('provider' in delivery) return { cloud_disk: delivery }
      const model = { ...delivery, productName: name, isFree: false }
      return { file: await this.#parts.files.offer(model, request.origin) }
    },
  }

  get orders(): readonly Order[] {
    return this.#state.orders
  }

  /** Pays an order like the user in the payment app. */
  pay(orderId: string): void {
    // Searching for the open state makes a second payment of the same order fail instead of
    // sending another notice and letter.
    const order = this.#state.orders.find(({ id, state }) => id === orderId && state === 'open')
    if (!order) throw new Refusal('没有待支付的订单')
    order.state = 'paid'
    order.paidAt = new Date().toISOString()
    const product = this.#product(order.productId)
    this.#parts.codes.sendNotice(order.mail, `订单已支付：${product.name}`)
    if (carriesLetter(product, order.platform)) {
      const { streamer, platform, mail } = order
      this.#parts.letters.addApproved({ order_id: order.id, characterenum: product.name, platform, mail, ...streamer })
    }
  }

  /** Adds an earlier purchase. Returns the order's number. */
  addPurchase(productId: number, mail: string): string {
    const streamer = { streamer_name: '', streamer_id: '', party_name: '' }
    // The random part runs from 1000000000 to 9999999999, so it has ten digits and the whole
    // number has eighteen, like those of new orders.
    const order = { id: `20260101${randomInt(1e9, 1e10)}`, productId, mail, streamer, token: newToken() }
    // The purchase is stored as paid right away. It passes none of the checks for new orders and
    // causes neither a notice nor a letter.
    const payment = { platform: 'other', method: 'alipay', amount: 0, state: 'paid' } as const
    this.#state.orders.push({ ...order, ...payment, paidAt: '2026-01-01T08:00:00Z' })
    return order.id
  }

  refund(orderId: string): void {
    const order = this.#state.orders.find(({ id }) => id === orderId)
    // An unknown number or an order in another state is ignored here, whereas `pay` throws a
    // refusal.
    if (order?.state === 'paid') order.state = 'refunded'
  }

  expire(orderId: string): void {
    const order = this.#state.orders.find(({ id }) => id === orderId)
    if (order?.state === 'open') order.state = 'expired'
  }

  #order({ content, session }: ServiceRequest): Order {
    const [mail, platform, method] = [content.user_email, content.platform, content.payment_method].map(String)
    const product = this.#product(content.product_id, this.#listedProducts)
    const order = {
      id: `${new Date().toISOString().slice(0, 10).replaceAll('-', '')}${randomInt(1e9, 1e10)}`,
      productId: product.id,
      mail: mail ?? '',
      platform: platform ?? '',
      method: method ?? '',
      amount: amountOf(product, platform ?? ''),
      streamer: {
        streamer_name: String(content.streamer_name ?? ''),
        streamer_id: String(content.streamer_id ?? ''),
        party_name: String(content.party_name ?? ''),
      },
      token: newToken(),
      state: 'open',
      paidAt: '',
    } satisfies Order
    // Either a code confirmed for this address or a session of the account that owns it is enough.
    // This comes before `#examine`, so that a stranger to the address doesn't learn what it has
    // bought.
    const isProved =
      this.#state.provedMails.includes(order.mail) || this.#parts.accounts.ownerOf(session) === order.mail
    if (!isProved) throw new Refusal('请先验证邮箱', 'MAIL_NOT_PROVED')
    this.#examine(order, product)
    // Returns the open order when the same one is placed again, since the first answer may have been lost
    const same = this.orders.find(other => other.state === 'open' && describe(other) === describe(order))
    // When an open order matches, the new one is dropped along with its number and token, and the
    // buyer goes on with the earlier payment.
    if (!same) this.#state.orders.push(order)
    return same ?? order
  }

  #examine(order: Order, product: Product): void {
    // Open, expired and refunded orders don't count, so a product can be bought again after a
    // refund.
    const isPaid = (other: Order) => other.state === 'paid' && other.productId === product.id
    if (product.isCustom) throw new Refusal('定制商品请联系客服购买', 'CUSTOM_PRODUCT')
    if (this.orders.some(other => isPaid(other) && other.mail === order.mail)) {
      throw new Refusal('您已购买过该商品，请刷新商城后重新下载', 'ALREADY_PURCHASED')
    }
    // The check for the buyer's own purchase comes first, so the owner of a unique product is sent
    // to the download and others read that it is sold.
    if (product.isUnique && this.orders.some(isPaid)) throw new Refusal('该商品已售出', 'SOLD_OUT')
    // The details of the streamer are needed for the letter alone, so orders without one may leave
    // them empty.
    if (!carriesLetter(product, order.platform)) return
    if (!order.streamer.streamer_name) throw new Refusal('请填写主播名称', 'STREAMER_MISSING')
    if (order.platform === '抖音' && !order.streamer.streamer_id)
      throw new Refusal('请填写主播抖音ID', 'STREAMER_MISSING')
  }

  #paymentOf({ id, method, amount, token }: Order, origin: string): object {
    const page = `${origin}/pay/${id}`
    return {
      payment_method: method,
      amount,
      pay_url: page,
      qrcode_url: method === 'wechatpay' ? `/pay/${id}/code.svg` : '',
      order_id: id,
      out_trade_no: `T${id}`,
      session_token: token,
    }
  }

  /** Returns the purchases of the account, and those whose order numbers the request names. */
  #purchasesOf({ content, session }: ServiceRequest): Order[] {
    const owner = this.#parts.accounts.ownerOf(session)
    // Clients may name an order by its number or by the form with a leading T: both `123` and
    // `T123` find order 123. A missing number adds undefined, which matches no order.
    const numbers = [content.order_id, ...(Array.isArray(content.orders) ? content.orders : [])]
    return this.orders.filter(
      ({ id, mail, state }) =>
        state === 'paid' && (mail === owner || numbers.includes(id) || numbers.includes(`T${id}`)),
    )
  }

  #purchase({ id, productId, paidAt }: Order): object {
    const { name } = this.#product(productId)
    return {
      product_id: productId,
      order_id: id,
      out_trade_no: `T${id}`,
      character_name: name,
      product_name: name,
      paid_at: paidAt,
    }
  }

  get #listedProducts(): readonly Product[] {
    return this.products.filter(({ id }) => !this.delisted.has(id))
  }

  #product(id: unknown, among = this.products): Product {
    // Comparing as text lets a request name product 212 by the number or by the text `212`.
    const found = among.find(product => String(product.id) === String(id))
    if (!found) throw new Refusal('商品不存在或已下架', 'PRODUCT_UNKNOWN')
    return found
  }
}

/**
 * Returns the price for a platform. If the platform requires a letter, the price doubles unless the product says
 * otherwise.
 */
export function amountOf({ prices }: Product, platform: string): number {
  // With a base price of 50, a platform that needs a letter costs 100, or 50 if the mode is
  // `unified`. In the mode `custom` the product's own platform price counts. Platforms without a
  // letter cost 50 in every mode.
  const base = Number(prices.product_price)
  if (!needsLetter(platform) || prices.authorization_price_mode === 'unified') return base
  return prices.authorization_price_mode === 'custom' ? Number(prices.authorization_platform_price) : 2 * base
}

function carriesLetter({ prices }: Product, platform: string): boolean {
  // A product with a unified price brings a letter on every platform, even on those that don't
  // need one.
  return needsLetter(platform) || prices.authorization_price_mode === 'unified'
}

function describe({ productId, mail, platform, method, streamer }: Order): string {
  // Two orders count as the same when these members agree. The number, token, state and time are
  // left out, as they differ between attempts. The amount follows from the product and platform.
  return JSON.stringify([productId, mail, platform, method, streamer])
}

function listed(product: Product, origin: string): object {
  return {
    product_id: product.id,
    product_name: product.name,
    character_name: product.name,
    ...product.prices,
    price_display: product.priceText ?? '',
    stock: product.isUnique ? 1 : 999,
    is_custom: product.isCustom ?? false,
    cover_url: product.art ? `${origin}/pictures/${product.art}` : '',
  }
}

import { delay } from '../../../../shared/async/time-limit.ts'
import { firstFilledText } from '../../../../shared/records.ts'
import type { ModelDownload, PaidOrder, PaymentInfo, ShopProduct } from '../../../../shared/shop.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { configService, type PurchaseRecord } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { modelsPage } from '../models/models-page.ts'
import type { NextPage } from './delivery-view.ts'
import { DeliveryWindow } from './delivery-window.ts'
import { comesWithLetter, rememberLetterOrder } from './letter-orders.ts'
import { type DownloadEnd, ModelDownloads } from './model-downloads.ts'
import { paymentCode } from './payment-code.ts'
import { PaymentWatch } from './payment-watch.ts'
import { markNotFound, purchaseOf, type ShownProduct } from './purchase-records.ts'
import { isAuthorizationPlatform, isFree } from './shop-pricing.ts'

/** Milliseconds for which the user can read that the payment has arrived. */
const paidNoticeMs = 1500
/** Milliseconds until the models page opens by itself after a download. */
const deliveredNoticeMs = 5000
/** Pauses in milliseconds between checks for a late payment, after the payment window was closed. */
const latePaymentPausesMs = [0, 10_000, 60_000, 300_000, 900_000]

interface ProductList {
  /** Loads the user's purchases from the shop. */
  syncRemotePurchases(): Promise<unknown>
  /** Redraws the products after a purchase. */
  renderProducts(): void
}

/** Shows the payment for an order and downloads the paid model. Also repeats downloads of earlier purchases. */
export class Delivery {
  readonly #downloads = new ModelDownloads()
  readonly #list: ProductList
  #payment: PaymentWatch | undefined
  /** True between a payment and the start of its download. */
  #isDownloadDue = false
  /** Products whose payment window was closed before a payment arrived. The shop is asked about them again. */
  readonly #possiblyPaid = new Set<ShopProduct['product_id']>()

  constructor(list: ProductList) {
    this.#list = list
  }

  get isDownloading(): boolean {
    return this.#isDownloadDue || this.#downloads.isDownloading
  }

  async showPaymentModal(payment: PaymentInfo, product: ShopProduct, withLetter: boolean): Promise<void> {
    this.#payment?.stop()
    const { product_id: productId } = product
    const number = payment.order_id || payment.out_trade_no || ''
    if (withLetter) rememberLetterOrder(payment)
    const code = isFree(payment.amount) ? '' : paymentCode(payment)
    const stage = { kind: 'payment', payment, code, withLetter, status: 'pending' } as const
    const window = new DeliveryWindow({ isRepeated: false, product, stage, goTo })
    const needsLetter = isAuthorizationPlatform(payment.platform)
    let isPaid = false
    const showPaid = () => {
      isPaid = true
      watch.stop()
      this.#possiblyPaid.delete(productId)
      window.show({ ...stage, status: 'success' })
    }
    const watch = new PaymentWatch(payment.session_token, {
      onExpired: () => window.show({ ...stage, status: 'expired' }),
      onPaid: order => {
        showPaid()
        void (order
          ? this.#deliver(window, product, { order, isDouyin: withLetter, needsLetter })
          : this.#missCredential(window, product))
      },
      // The buyer may have paid for an earlier order of this model, or on another computer
      onUnpaid: async () => {
        await this.#list.syncRemotePurchases()
        const record = purchaseOf(productId)
        if (!record || !window.isOpen) return
        showPaid()
        const order_id = firstFilledText(record.order_id)
        if (order_id !== number) showSuccess(i18n.t('shop.paidBefore', { name: product.product_name ?? '' }))
        void this.#deliver(window, product, { order: { order_id }, isDouyin: hasLetter(record), needsLetter })
      },
    })
    this.#payment = watch
    if (isFree(payment.amount)) watch.start()
    await window.open()
    watch.stop()
    if (!isPaid) await this.#findLatePayment(product)
  }

  /** Checks for a late payment after the payment window was closed, so that the buyer doesn't pay twice. */
  async #findLatePayment(product: ShopProduct): Promise<void> {
    const { product_id: productId } = product
    this.#possiblyPaid.add(productId)
    for (const pause of latePaymentPausesMs) {
      await delay(pause)
      await this.#list.syncRemotePurchases()
      if (!this.#possiblyPaid.has(productId)) return
      if (!purchaseOf(productId)) continue
      this.#possiblyPaid.delete(productId)
      return showSuccess(i18n.t('shop.foundPaid', { name: product.product_name ?? '' }))
    }
  }

  async redownloadProduct(product: ShownProduct, record: PurchaseRecord): Promise<void> {
    if (this.isDownloading) return showWarning(i18n.t('shop.otherDownload'))
    this.#possiblyPaid.delete(product.product_id)
    const stage = { kind: 'download', progress: { percent: 0, text: '' } } as const
    const window = new DeliveryWindow({ isRepeated: true, product, stage, goTo })
    void window.open()
    const end = await this.#download(window, product, {
      productId: product.product_id,
      characterName: characterOf(product),
      orderId: firstFilledText(record.order_id),
      productName: firstFilledText(record.product_name, product.product_name),
      isDouyin: hasLetter(record),
    })
    if (end.kind !== 'failed' || !end.isNotFound) return
    markNotFound(product.product_id)
    this.#list.renderProducts()
  }

  /** Downloads a model that was just paid for, even if the user closes the window. */
  async #deliver(
    window: DeliveryWindow,
    product: ShopProduct,
    { order, isDouyin, needsLetter }: PaidDelivery,
  ): Promise<void> {
    this.#isDownloadDue = true
    await delay(paidNoticeMs)
    this.#isDownloadDue = false
    const { product_id: productId, product_name: productName = '' } = product
    const characterName = characterOf(product)
    const orderId = order.order_id || order.orderId || order.out_trade_no || ''
    // Store the purchase before the download, so that a failed download can be repeated from the shop
    const record = { order_id: orderId, character_name: characterName, product_name: productName, isDouyin }
    configService.savePurchasedProduct(productId, record)
    this.#list.renderProducts()
    await this.#download(
      window,
      product,
      { productId, characterName, orderId, productName, isDouyin },
      isDouyin && needsLetter,
    )
  }

  async #missCredential(window: DeliveryWindow, product: ShopProduct): Promise<void> {
    window.show({ kind: 'failed', reason: i18n.t('shop.noCredential') })
    await this.#findLatePayment(product)
  }

  async #download(window: DeliveryWindow, product: ShopProduct, download: ModelDownload, needsLetter = false) {
    const end = await this.#downloads.run(download, progress => window.show({ kind: 'download', progress }))
    if (end.kind === 'delivered') void modelsPage.refreshModels()
    if (!window.isOpen) showDownloadEnd(product.product_name ?? '', end)
    else if (end.kind !== 'delivered') window.show(end)
    else {
      window.show({ kind: 'delivered', needsLetter })
      if (!needsLetter) void delay(deliveredNoticeMs).then(() => window.isOpen && window.leaveFor('models'))
    }
    return end
  }
}

interface PaidDelivery {
  readonly order: PaidOrder
  /** True when the order includes an authorisation letter. */
  readonly isDouyin: boolean
  /** True when the user must file the letter on the platform that they have ordered the model for. */
  readonly needsLetter: boolean
}

function hasLetter({ isDouyin, order_id }: PurchaseRecord): boolean {
  return isDouyin === true || comesWithLetter(firstFilledText(order_id))
}

function goTo(page: NextPage): void {
  void pageObjects.app.switchPage(page)
}

function characterOf({ character_name, product_name }: ShopProduct): string {
  return character_name || product_name || ''
}

/** Shows the result of a download whose window was closed. */
function showDownloadEnd(name: string, end: DownloadEnd): void {
  if (end.kind === 'delivered') showSuccess(i18n.t('shop.hasCome', { name }))
  if (end.kind === 'cloud-disk') showWarning(i18n.t('shop.waitsOnDisk', { name }))
  if (end.kind === 'failed') showError(i18n.t('shop.hasNotCome', { name, reason: end.reason }))
}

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
import { type DownloadEnd, ModelDownloads } from './model-downloads.ts'
import { paymentCode } from './payment-code.ts'
import { PaymentWatch } from './payment-watch.ts'

/** Long enough to read that the payment has arrived. */
const paidMs = 1500
/** Then the models are shown without being asked for. */
const deliveredMs = 5000
/** A shop hears of a payment seconds after the buyer, sometimes later. */
const looksForPayment = [0, 10_000, 60_000, 300_000, 900_000]

interface ProductList {
  /** The shop may know of a purchase before this program does. */
  syncRemotePurchases(): Promise<unknown>
  /** Something was bought. */
  renderProducts(): void
}

/** From the payment to the model in the VTube Studio folder, and every later download of it. */
export class Delivery {
  readonly #downloads = new ModelDownloads()
  readonly #list: ProductList
  #payment: PaymentWatch | undefined
  /** Something is paid for, and its download begins in a moment. */
  #isDue = false
  /** Products that were perhaps paid for after their window was closed. */
  readonly #sought = new Set<ShopProduct['product_id']>()
  /** Whether a letter comes with an order, by its number: the shop's list of purchases does not tell. */
  readonly #letters = new Map<string, boolean>()

  constructor(list: ProductList) {
    this.#list = list
  }

  get isDownloading(): boolean {
    return this.#isDue || this.#downloads.isDownloading
  }

  async showPaymentModal(payment: PaymentInfo, product: ShopProduct, withLetter: boolean): Promise<void> {
    this.#payment?.stop()
    const { product_id: productId } = product
    const number = payment.order_id || payment.out_trade_no || ''
    this.#letters.set(number, withLetter)
    const stage = { kind: 'payment', payment, code: paymentCode(payment), status: 'pending' } as const
    const window = new DeliveryWindow({ title: i18n.t('shop.payOrder'), product, stage, goTo })
    let isPaid = false
    const thank = () => {
      isPaid = true
      watch.stop()
      this.#sought.delete(productId)
      window.show({ ...stage, status: 'success' })
    }
    const watch = new PaymentWatch(payment.session_token, {
      onExpired: () => window.show({ ...stage, status: 'expired' }),
      onPaid: order => {
        thank()
        void (order ? this.#deliver(window, product, order, withLetter) : this.#missCredential(window, product))
      },
      // An earlier order of the same model may have been paid, or one that was made elsewhere
      onUnpaid: async () => {
        await this.#list.syncRemotePurchases()
        const record = configService.getPurchasedProduct(productId)
        if (!record || !window.isOpen) return
        thank()
        const order_id = firstFilledText(record.order_id)
        if (order_id !== number) showSuccess(i18n.t('shop.paidBefore', { name: product.product_name ?? '' }))
        void this.#deliver(window, product, { order_id }, this.#hasLetter(record))
      },
    })
    this.#payment = watch
    await window.open()
    watch.stop()
    if (!isPaid) await this.#findPurchase(product)
  }

  /** Whoever has left may have paid all the same, and must not pay for a second time. */
  async #findPurchase(product: ShopProduct): Promise<void> {
    const { product_id: productId } = product
    this.#sought.add(productId)
    for (const pause of looksForPayment) {
      await delay(pause)
      await this.#list.syncRemotePurchases()
      if (!this.#sought.has(productId)) return
      if (!configService.isProductPurchased(productId)) continue
      this.#sought.delete(productId)
      return showSuccess(i18n.t('shop.foundPaid', { name: product.product_name ?? '' }))
    }
  }

  #hasLetter({ isDouyin, order_id }: PurchaseRecord): boolean {
    return isDouyin === true || this.#letters.get(firstFilledText(order_id)) === true
  }

  async redownloadProduct(product: ShopProduct, record: PurchaseRecord): Promise<void> {
    if (this.isDownloading) return showWarning(i18n.t('shop.otherDownload'))
    this.#sought.delete(product.product_id)
    const stage = { kind: 'download', isRepeated: true, progress: { percent: 0, text: '' } } as const
    const window = new DeliveryWindow({ title: i18n.t('shop.downloadAgain'), product, stage, goTo })
    void window.open()
    await this.#download(window, product, {
      productId: product.product_id,
      characterName: characterOf(product),
      orderId: firstFilledText(record.order_id),
      productName: firstFilledText(record.product_name, product.product_name),
      isDouyin: this.#hasLetter(record),
    })
  }

  /** The user may close the window meanwhile; what is paid for still arrives. */
  async #deliver(window: DeliveryWindow, product: ShopProduct, order: PaidOrder, isDouyin: boolean): Promise<void> {
    this.#isDue = true
    await delay(paidMs)
    this.#isDue = false
    const { product_id: productId, product_name: productName = '' } = product
    const characterName = characterOf(product)
    const orderId = order.order_id || order.orderId || order.out_trade_no || ''
    // First of all, so that a download that fails can be repeated from the shop
    const record = { order_id: orderId, character_name: characterName, product_name: productName, isDouyin }
    configService.savePurchasedProduct(productId, record)
    this.#list.renderProducts()
    await this.#download(window, product, { productId, characterName, orderId, productName, isDouyin })
  }

  async #missCredential(window: DeliveryWindow, product: ShopProduct): Promise<void> {
    window.show({ kind: 'failed', reason: i18n.t('shop.noCredential') })
    await this.#findPurchase(product)
  }

  async #download(window: DeliveryWindow, product: ShopProduct, download: ModelDownload): Promise<void> {
    const isRepeated = window.isDownloading
    const end = await this.#downloads.run(download, progress => window.show({ kind: 'download', isRepeated, progress }))
    if (end.kind === 'delivered') void modelsPage.refreshModels()
    if (!window.isOpen) return tell(product.product_name ?? '', end)
    if (end.kind !== 'delivered') return window.show(end)
    const withLetter = download.isDouyin
    window.show({ kind: 'delivered', withLetter })
    if (withLetter) return
    await delay(deliveredMs)
    if (window.isOpen) window.leaveFor('models')
  }
}

function goTo(page: NextPage): void {
  void pageObjects.app.switchPage(page)
}

function characterOf({ character_name, product_name }: ShopProduct): string {
  return character_name || product_name || ''
}

/** How a download has ended whose window is gone. */
function tell(name: string, end: DownloadEnd): void {
  if (end.kind === 'delivered') showSuccess(i18n.t('shop.hasCome', { name }))
  if (end.kind === 'cloud-disk') showWarning(i18n.t('shop.waitsOnDisk', { name }))
  if (end.kind === 'failed') showError(i18n.t('shop.hasNotCome', { name, reason: end.reason }))
}

import type { TemplateResult } from 'lit-html'
import { Modal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { type DeliveredOrder, type DeliveryStage, deliveryView, type NextPage } from './delivery-view.ts'
import { shopDialog } from './shop-dialog.ts'

interface Delivery extends DeliveredOrder {
  readonly stage: DeliveryStage
  /** Opens the page with the downloaded model or with its letter. */
  readonly goTo: (page: NextPage) => void
}

/** Shows the payment, the download and its result in one window. */
export class DeliveryWindow {
  readonly #delivery: Delivery
  readonly #modal: DeliveryModal
  #stage: DeliveryStage

  constructor(delivery: Delivery) {
    this.#delivery = delivery
    this.#stage = delivery.stage
    this.#modal = new DeliveryModal(this, () => this.#view())
  }

  get isOpen(): boolean {
    return this.#modal.isOpen
  }

  get isDownloading(): boolean {
    return this.#stage.kind === 'download'
  }

  /** Resolves when the window is closed. */
  async open(): Promise<void> {
    await this.#modal.open()
  }

  show(stage: DeliveryStage): void {
    this.#stage = stage
    this.#modal.redraw()
  }

  replace(shown: DeliveryStage, next: DeliveryStage): void {
    if (shown === this.#stage) this.show(next)
  }

  close(): void {
    this.#modal.close()
  }

  leaveFor(page: NextPage): void {
    this.close()
    this.#delivery.goTo(page)
  }

  #view(): TemplateResult {
    const title = i18n.t(this.#delivery.isRepeated ? 'shop.downloadAgain' : 'shop.payOrder')
    const close = () => this.close()
    return shopDialog({ title, layout: 'payment', close, ...deliveryView(this, this.#delivery, this.#stage) })
  }
}

/** A dialog that can't be closed while a model is being downloaded. It shows a warning instead. */
class DeliveryModal extends Modal<void> {
  readonly #delivery: { readonly isDownloading: boolean }

  constructor(delivery: { readonly isDownloading: boolean }, content: () => TemplateResult) {
    super({ className: 'shop-modal-overlay', id: 'modal-payment', content })
    this.#delivery = delivery
  }

  override close(): void {
    if (this.#delivery.isDownloading) showWarning(i18n.t('shop.stayOpen'))
    else super.close()
  }
}

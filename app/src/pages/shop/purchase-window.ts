/*
 * Puts a `PurchaseForm` into a modal and acts as its owner. The form decides on the steps and
 * calls back to redraw, focus a field, show an error or close; the modal in turn draws the form's
 * current state through `#view`. Once the shop has accepted an order, the window closes and hands
 * the payment to its creator.
 */
import type { TemplateResult } from 'lit-html'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { Modal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { refuseValue } from '../../utils/field-check.ts'
import { DouyinUidTutorialAutoOpen, getDouyinUidTutorial } from '../letters/guide/uid-tutorial.ts'
import { type PurchaseField, PurchaseForm, type PurchaseFormOwner } from './purchase-form.ts'
import { orderFooter, orderForm } from './purchase-view.ts'
import { shopDialog } from './shop-dialog.ts'

/** Shows the order form of a product until the shop has the order, or the buyer leaves. */
export class PurchaseWindow {
  readonly #modal: Modal<void>
  readonly #form: PurchaseForm
  readonly #guide = new DouyinUidTutorialAutoOpen({
    isDouyin: () => this.#form.draft.platform === '抖音',
    open: () => getDouyinUidTutorial().open(),
  })

  constructor(
    product: ShopProduct,
    { hasFolder, isBought, pay }: Pick<PurchaseFormOwner, 'hasFolder' | 'isBought' | 'pay'>,
  ) {
    // The callbacks use `#modal`, which is assigned only below, so none of them may run while the
    // form is being constructed.
    this.#form = new PurchaseForm(product, {
      isOpen: () => this.#modal.isOpen,
      redraw: () => this.#modal.redraw(),
      focus: field => this.#focus(field),
      refuse: (field, message) => refuseValue(this.#find(field), message),
      hasFolder,
      isBought,
      close: () => this.close(),
      pay: (payment, withLetter) => {
        // The form still ends its busy step after this, so its last `redraw` reaches a modal that
        // is already closed.
        this.close()
        pay(payment, withLetter)
      },
    })
    this.#modal = new Modal({ className: 'shop-modal-overlay', id: 'modal-purchase', content: () => this.#view() })
  }

  open(): void {
    void this.#modal.open()
  }

  close(): void {
    this.#modal.close()
  }

  #view(): TemplateResult {
    const actions = {
      redraw: () => this.#modal.redraw(),
      close: () => this.close(),
      showGuide: () => getDouyinUidTutorial().open(),
      enterStreamerId: () => {
        // Cancels the check scheduled when the field was last left, as the buyer may now change
        // the ID.
        this.#form.streamerIdVerifier.cancelCheck()
        this.#guide.handleFocus()
      },
    }
    return shopDialog({
      title: i18n.t('shop.buyProduct', { name: this.#form.product.product_name ?? '' }),
      isWide: true,
      layout: 'order',
      content: orderForm(this.#form, actions),
      footer: orderFooter(this.#form, actions),
      close: actions.close,
    })
  }

  #focus(field: PurchaseField): void {
    const input = this.#find(field)
    input.focus()
    input.select()
  }

  #find(field: PurchaseField): HTMLInputElement {
    // The cast hides null, so ask only for a field that is currently drawn: 'input-email-code',
    // for example, exists only after a code was sent.
    return this.#modal.element.querySelector(`#${field}`) as HTMLInputElement
  }
}

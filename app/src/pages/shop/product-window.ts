/*
 * Shows one product in a modal window, with its video, price, description and pictures, and offers
 * the next step. The window opens at once with the record it was given, and is drawn again when
 * the shop's answer arrives. The modal calls the view function for its content, so a change to the
 * product, the loading state or the video hint becomes visible only after a redraw. Buying and
 * downloading are left to the caller's actions, which run after the window has been closed.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { icon } from '../../components/icon.ts'
import { Modal } from '../../components/modal.ts'
import { apiService } from '../../services/api-service.ts'
import { configService, type PurchaseRecord } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { offersOf, stockTag } from './product-card.ts'
import { coverOf } from './product-cover.ts'
import { resolveProductShowcaseMedia } from './product-media.ts'
import { shopDialog } from './shop-dialog.ts'
import { getPriceDisplay } from './shop-pricing.ts'

/**
 * Both are called with the product as last loaded, after the window has been told to close, so
 * they can open windows of their own.
 */
interface ProductActions {
  buy(product: ShopProduct): void
  downloadAgain(product: ShopProduct, record: PurchaseRecord): void
}

/** Shows a product's details: first those from the product list, then the full record from the shop. */
export class ProductWindow {
  readonly #actions: ProductActions
  readonly #modal: Modal<void>
  #product: ShopProduct
  #isLoading = true
  /**
   * Key of the text below the video. An empty key leaves the status element in place, but without
   * text.
   */
  #videoHint = 'shop.videoOnDemand'

  constructor(product: ShopProduct, actions: ProductActions) {
    this.#product = product
    this.#actions = actions
    this.#modal = new Modal({
      className: 'shop-modal-overlay',
      id: 'modal-product-detail',
      content: () => this.#view(),
    })
  }

  async open(): Promise<void> {
    // Not awaited, so the request for the full record starts while the window is already open.
    void this.#modal.open()
    const answer = await apiService.shopGetProductDetail(this.#product.product_id)
    // If the shop refuses, the record from the product list stays. Loading still ends below, since
    // otherwise the footer would keep its disabled button and the user could neither buy nor
    // download.
    if (answer.success) this.#product = answer.product
    this.#isLoading = false
    this.#modal.redraw()
  }

  #view(): TemplateResult {
    const product = this.#product
    return shopDialog({
      title: product.product_name ?? '',
      isWide: true,
      layout: 'product-detail',
      close: () => this.#modal.close(),
      content: html`
        ${this.#isLoading ? html`<span class="spinner product-loading" role="status" aria-label=${i18n.t('shop.loadingDetails')}></span>` : nothing}
        ${this.#media()}
        <div class="product-facts">
          <div class="product-summary">
            <strong class="product-price">${getPriceDisplay(product)}</strong>
            ${stockTag(product)}
            ${product.is_custom ? html`<span class="badge">${i18n.t('shop.custom')}</span>` : nothing}
          </div>
          ${product.product_desc ? html`<p class="product-text">${product.product_desc}</p>` : nothing}
        </div>
        ${product.detail_images?.map(
          (address, index) => html`
            <img src=${address} alt=${i18n.t('shop.detailPicture', { number: index + 1 })}
              @error=${(event: Event) => (event.target as HTMLElement).toggleAttribute('hidden', true)}>
          `,
        )}
      `,
      footer: html`
        <button class="btn btn-ghost" type="button" @click=${() => this.#modal.close()}>${i18n.t('dialog.close')}</button>
        ${this.#nextStep()}
      `,
    })
  }

  #media(): TemplateResult | typeof nothing {
    // A player from a video site wins over a video file. Only the file has a hint, because only
    // its element reports here whether it could be loaded; the button that opens the address
    // outside is there for both.
    const media = resolveProductShowcaseMedia(this.#product)
    if (!media) return nothing
    const name = this.#product.product_name || i18n.t('shop.productVideo')
    return html`
      <div class="product-media">
        ${
          media.type === 'embed'
            ? html`<iframe src=${media.url} title=${name} scrolling="no" sandbox="allow-scripts allow-same-origin" allowfullscreen></iframe>`
            : this.#video(media.url)
        }
        <div class="product-toolbar">
          ${
            media.type === 'video'
              ? html`<span class="field-hint" role="status">${this.#videoHint && i18n.t(this.#videoHint)}</span>`
              : nothing
          }
          <button class="btn btn-ghost btn-sm" type="button" @click=${() => openExternalUrl(media.url)}>
            ${icon('external-link', '↗')}${i18n.t('shop.openVideo')}
          </button>
        </div>
      </div>
    `
  }

  /** Shows the product's video. Only its metadata is loaded until the user plays it. */
  #video(address: string): TemplateResult {
    // Returns a handler for a media event. Once metadata or playable data has arrived, the hint is
    // emptied; an error replaces it with the failure text. If there is no cover, the poster
    // attribute is left out altogether.
    const hint = (key: string) => () => {
      this.#videoHint = key
      this.#modal.redraw()
    }
    return html`
      <video controls playsinline preload="metadata" poster=${coverOf(this.#product) || nothing} src=${address}
        @loadedmetadata=${hint('')} @canplay=${hint('')} @error=${hint('shop.videoFailed')}
      >${i18n.t('shop.noVideo')}</video>
    `
  }

  #nextStep(): TemplateResult {
    const product = this.#product
    const record = configService.getPurchasedProduct(product.product_id)
    // Neither action is offered before the answer has come, so both receive the record that
    // loading has left in #product.
    if (this.#isLoading) return stepButton({ text: i18n.t('shop.loadingDetails'), isDisabled: true })
    // Both buttons can appear, when a record exists but the product can be bought. Then the
    // purchase is the primary button and the download an ordinary one. Without a purchase button,
    // the download becomes primary.
    const { canBuy } = offersOf(product)
    return html`
      ${
        record &&
        stepButton({
          text: html`${icon('download', '📥')}${i18n.t('shop.downloadAgain')}`,
          isPrimary: !canBuy,
          onClick: () => this.#leave(() => this.#actions.downloadAgain(product, record)),
        })
      }
      ${canBuy ? this.#buyButton(product) : nothing}
    `
  }

  #buyButton(product: ShopProduct): TemplateResult {
    // Custom models can't be ordered here: the button is disabled, has no click handler, and its
    // title explains what to do.
    if (product.is_custom) {
      return stepButton({ text: i18n.t('shop.askToBuy'), title: i18n.t('shop.askToBuyHint'), isDisabled: true })
    }
    return stepButton({ text: i18n.t('shop.buy'), onClick: () => this.#leave(() => this.#actions.buy(product)) })
  }

  /**
   * Closes first, so that the next step doesn't start behind this window.
   */
  #leave(next: () => void): void {
    this.#modal.close()
    next()
  }
}

interface StepButton {
  readonly text: string | TemplateResult
  readonly title?: string
  readonly isDisabled?: boolean
  readonly isPrimary?: boolean
  readonly onClick?: () => void
}

/**
 * Without a title the attribute is left out, and without onClick no listener is attached. Buttons
 * are primary unless the caller says otherwise.
 */
function stepButton({ text, title, isDisabled = false, isPrimary = true, onClick }: StepButton): TemplateResult {
  return html`
    <button class="btn ${isPrimary ? 'btn-primary' : ''}" type="button" title=${title ?? nothing} ?disabled=${isDisabled}
      @click=${onClick}>${text}</button>
  `
}

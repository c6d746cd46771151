/*
 * Draws one product of the shop as a card, and decides whether it can be bought, downloaded again
 * or both. The card's tags and buttons follow from that decision. The buttons get no click
 * handlers here: data-product-id on the card and data-download on a button are what tells a
 * click's product and purpose apart. Only the cover handles an event itself, to try its next
 * address.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { coverErrorHandler, coverOf, coverPlaceholder } from './product-cover.ts'
import { purchaseOf, type ShownProduct } from './purchase-records.ts'
import { getPriceDisplay } from './shop-pricing.ts'

/** Returns what the user can do with a product. Both when the shop doesn't find an earlier purchase any more. */
export function offersOf(product: ShownProduct): { readonly canBuy: boolean; readonly canDownload: boolean } {
  // The answers come from different records, so they can both be true: purchaseOf finds nothing,
  // but the config service still knows the purchase. A delisted product can't be bought, whatever
  // the records say.
  return {
    canBuy: !product.isDelisted && !purchaseOf(product.product_id),
    canDownload: configService.isProductPurchased(product.product_id),
  }
}

export function renderProductCard(product: ShownProduct, redraw: () => void): TemplateResult {
  // canDownload matters only while the product can be bought, where it adds a small button beside
  // the price. Otherwise the download button takes the place of price and purchase.
  const { canBuy, canDownload } = offersOf(product)
  const name = product.product_name ?? ''
  return html`
    <article class="model-card product-card" data-product-id=${product.product_id}>
      <button class="cover-button" type="button" title=${name} ?disabled=${product.isDelisted}>${cover(product, redraw)}</button>
      <div class="product-tags">
        ${canBuy ? nothing : html`<span class="badge badge-free">${i18n.t('shop.isBought')}</span>`}
        ${stockTag(product, product.stock === 1 ? 'is-single' : 'is-plain')}
        ${product.is_custom ? html`<span class="badge">${i18n.t('shop.custom')}</span>` : nothing}
      </div>
      <div class="model-card-main"><span class="model-name" title=${name}>${name}</span></div>
      <div class="model-actions">${canBuy ? buyButton(product, canDownload) : downloadButton()}</div>
    </article>
  `
}

/** Shows whether the model is sold to one buyer only, which the shop expresses as a stock of 1. */
export function stockTag({ stock, isDelisted }: ShownProduct, look = ''): TemplateResult | typeof nothing {
  if (isDelisted) return nothing
  // Only a stock of exactly 1 means one buyer. Any other value, even 0 or a missing stock, gives
  // the other text.
  return html`<span class="badge ${look}">${i18n.t(stock === 1 ? 'shop.forOneBuyer' : 'shop.forMany')}</span>`
}

function cover(product: ShownProduct, redraw: () => void): TemplateResult {
  const address = coverOf(product)
  // Each failed address is remembered before the redraw, so coverOf moves on to the next one. With
  // two addresses, the second failure leads here with an empty text, and the placeholder ends the
  // attempts.
  if (!address) return coverPlaceholder()
  return html`
    <span class="model-icon-wrap">
      <img class="model-icon-img" src=${address} alt=${product.product_name ?? ''} loading="lazy"
        @error=${coverErrorHandler(address, redraw)}>
    </span>
  `
}

function buyButton(product: ShownProduct, canDownload: boolean): TemplateResult {
  const downloadAgain = i18n.t('shop.downloadAgain')
  return html`
    <span class="product-price">${getPriceDisplay(product)}</span>
    ${
      canDownload
        ? html`
            <button class="btn btn-icon" type="button" title=${downloadAgain} aria-label=${downloadAgain} data-download>
              ${icon('download', '⬇')}
            </button>
          `
        : nothing
    }
    <button class="btn btn-primary btn-launch" type="button">${i18n.t('shop.buy')}</button>
  `
}

function downloadButton(): TemplateResult {
  return html`
    <button class="btn btn-primary btn-launch" type="button" data-download>
      ${icon('download', '⬇')}${i18n.t('shop.downloadAgain')}
    </button>
  `
}

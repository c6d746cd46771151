import { html, nothing, type TemplateResult } from 'lit-html'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { coverErrorHandler, coverOf, coverPlaceholder } from './product-cover.ts'
import { getPriceDisplay } from './shop-pricing.ts'

export function renderProductCard(product: ShopProduct, isBought: boolean, redraw: () => void): TemplateResult {
  const name = product.product_name ?? ''
  return html`
    <article class="model-card product-card" data-product-id=${product.product_id}>
      <button class="cover-button" type="button" title=${name}>${cover(product, redraw)}</button>
      <div class="product-tags">
        ${isBought ? html`<span class="badge badge-free">${i18n.t('shop.isBought')}</span>` : nothing}
        ${stockTag(product, product.stock === 1 ? 'is-single' : 'is-plain')}
        ${product.is_custom ? html`<span class="badge">${i18n.t('shop.custom')}</span>` : nothing}
      </div>
      <div class="model-card-main"><span class="model-name" title=${name}>${name}</span></div>
      <div class="model-actions">${isBought ? downloadButton() : buyButton(product)}</div>
    </article>
  `
}

/** Shows whether the model is sold to one buyer only, which the shop expresses as a stock of 1. */
export function stockTag({ stock }: ShopProduct, look = ''): TemplateResult {
  return html`<span class="badge ${look}">${i18n.t(stock === 1 ? 'shop.forOneBuyer' : 'shop.forMany')}</span>`
}

function cover(product: ShopProduct, redraw: () => void): TemplateResult {
  const address = coverOf(product)
  if (!address) return coverPlaceholder()
  return html`
    <span class="model-icon-wrap">
      <img class="model-icon-img" src=${address} alt=${product.product_name ?? ''} loading="lazy"
        @error=${coverErrorHandler(address, redraw)}>
    </span>
  `
}

function buyButton(product: ShopProduct): TemplateResult {
  return html`
    <span class="product-price">${getPriceDisplay(product)}</span>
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

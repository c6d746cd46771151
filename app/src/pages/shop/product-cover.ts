import { html, type TemplateResult } from 'lit-html'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { i18n } from '../../services/i18n.ts'
import { coverAddresses } from './product-media.ts'

/** Addresses without a picture. Each is tried once. */
const lost = new Set<string>()

/** Where the product's picture is; empty when there is none. */
export function coverOf(product: ShopProduct): string {
  return coverAddresses(product).find(address => !lost.has(address)) ?? ''
}

/** For a picture that does not come. */
export function loseCover(address: string, redraw: () => void): () => void {
  return () => {
    lost.add(address)
    redraw()
  }
}

/** A picture that was not to be had may be there by now. */
export function forgetLostCovers(): void {
  lost.clear()
}

/** In place of a picture. */
export function coverPlaceholder(className = ''): TemplateResult {
  return html`<span class="model-icon-wrap model-icon-placeholder ${className}">${i18n.t('shop.noPicture')}</span>`
}

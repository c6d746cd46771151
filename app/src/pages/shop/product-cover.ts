import { html, type TemplateResult } from 'lit-html'
import type { ShopProduct } from '../../../../shared/shop.ts'
import { i18n } from '../../services/i18n.ts'
import { coverAddresses } from './product-media.ts'

/** Addresses of covers that couldn't be loaded. */
const failedAddresses = new Set<string>()

/** Returns the first address of the product's cover that hasn't failed, or an empty text. */
export function coverOf(product: ShopProduct): string {
  return coverAddresses(product).find(address => !failedAddresses.has(address)) ?? ''
}

/** Returns the error handler for a cover. It redraws the product, which then shows the next address. */
export function coverErrorHandler(address: string, redraw: () => void): () => void {
  return () => {
    failedAddresses.add(address)
    redraw()
  }
}

/** Allows failed addresses to be tried again. */
export function retryFailedCovers(): void {
  failedAddresses.clear()
}

export function coverPlaceholder(className = ''): TemplateResult {
  return html`<span class="model-icon-wrap model-icon-placeholder ${className}">${i18n.t('shop.noPicture')}</span>`
}

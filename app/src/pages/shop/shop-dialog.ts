/*
 * Builds the frame shared by the shop's dialogs: a title with a close button, a body and a footer,
 * both filled with templates from the caller, who also supplies the `close` handler.
 */
import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../services/i18n.ts'

export interface ShopDialog {
  readonly title: string
  readonly isWide?: boolean
  /** CSS class of the scrollable content. */
  readonly layout: 'product-detail' | 'order' | 'payment'
  readonly content: TemplateResult
  readonly footer: TemplateResult
  close(): void
}

/** Layout of all dialogs of the shop. */
export function shopDialog({ title, isWide = false, layout, content, footer, close }: ShopDialog): TemplateResult {
  // `tabindex="-1"` lets scripts focus the dialog without adding it to the Tab order.
  return html`
    <div class="dialog shop-dialog ${isWide ? 'is-wide' : ''}" tabindex="-1">
      <header>
        <h2 class="dialog-title">${title}</h2>
        <button class="btn btn-ghost dialog-close shop-modal-close" type="button" title=${i18n.t('dialog.close')}
          @click=${close}>×</button>
      </header>
      <div class="shop-body ${layout}">${content}</div>
      <footer>${footer}</footer>
    </div>
  `
}

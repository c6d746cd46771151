import { html, type TemplateResult } from 'lit-html'

export interface DialogBox {
  readonly title: string
  readonly content: TemplateResult
  /** From left to right; the most likely one last. */
  readonly buttons: TemplateResult
}

/** Stands in an element of the class `dialog-overlay`, which covers the page. */
export function dialogBox({ title, content, buttons }: DialogBox): TemplateResult {
  return html`
    <div class="dialog" role="dialog" aria-modal="true" aria-label=${title} tabindex="-1">
      <div class="dialog-title">${title}</div>
      <div class="dialog-content">${content}</div>
      <div class="dialog-buttons">${buttons}</div>
    </div>
  `
}

import { html, type TemplateResult } from 'lit-html'

export interface DialogBox {
  readonly title: string
  readonly content: TemplateResult
  /** From left to right, with the default button last. */
  readonly buttons: TemplateResult
}

/** The content of a modal: title, content and a row of buttons. */
export function dialogBox({ title, content, buttons }: DialogBox): TemplateResult {
  return html`
    <div class="dialog" tabindex="-1">
      <h2 class="dialog-title">${title}</h2>
      <div class="dialog-content">${content}</div>
      <div class="dialog-buttons">${buttons}</div>
    </div>
  `
}

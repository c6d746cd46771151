/*
 * Lays out a form control with its label and, if given, a hint and an error message.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

export interface Field {
  /**
   * Has to be the id of the element in `control` too, because the label's `for` refers to it.
   */
  readonly id: string
  readonly label: string
  readonly control: TemplateResult
  readonly hint?: string
  /** Says what is wrong with the value and how to fix it. */
  readonly error?: string
}

export function field({ id, label, control, hint, error }: Field): TemplateResult {
  return html`
    <div class="field">
      <label for=${id}>${label}</label>
      ${control}
      ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
      ${error ? html`<span class="field-error" role="alert">${icon('circle-x')}${error}</span>` : nothing}
    </div>
  `
}

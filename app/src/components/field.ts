import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

export interface Field {
  /** Id of the control. */
  readonly id: string
  readonly label: string
  readonly control: TemplateResult
  readonly hint?: string
  /** What is wrong with the value and how to mend it. */
  readonly error?: string
}

/** A control with its label above and its hint or error below. */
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

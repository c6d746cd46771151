/*
 * Draws a dropdown that keeps no state: the caller passes the value in and learns of a new choice
 * through the callback.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

export interface Option {
  readonly value: string
  readonly label: string
}

export interface Select {
  readonly id: string
  readonly options: readonly Option[]
  readonly value: string
  readonly disabled?: boolean
  readonly onChange?: (value: string) => void
}

/** Shows an empty choice when no option has the value. */
export function select({ id, options, value, disabled = false, onChange }: Select): TemplateResult {
  // With options `a` and `b` and the value `c`, a hidden empty option is selected. Without it the
  // browser would display `a` as if it were chosen.
  const known = options.some(option => option.value === value)
  return html`
    <select
      class="input"
      id=${id}
      ?disabled=${disabled}
      @change=${(event: Event) => onChange?.((event.currentTarget as HTMLSelectElement).value)}
    >
      ${known ? nothing : html`<option value="" hidden .selected=${live(true)}></option>`}
      ${options.map(
        option =>
          html`<option value=${option.value} .selected=${live(option.value === value)}>${option.label}</option>`,
      )}
    </select>
  `
}

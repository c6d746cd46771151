/*
 * Draws a settings row around a checkbox that acts as a switch, and reports each change to the
 * caller without storing it.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

export interface SwitchRow {
  readonly id: string
  readonly label: string
  readonly hint?: string
  readonly checked: boolean
  readonly disabled?: boolean
  readonly onChange?: (checked: boolean) => void
}

/** A setting with its name and hint on the left and a switch on the right. */
export function switchRow({ id, label, hint, checked, disabled = false, onChange }: SwitchRow): TemplateResult {
  // `live` compares `checked` with the checkbox itself, not with the last rendered value. If the
  // user switches it on and the caller renders false again, it goes back to off.
  return html`
    <div class="setting-row">
      <label for=${id}>
        ${label}
        ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
      </label>
      <input
        class="switch"
        type="checkbox"
        role="switch"
        id=${id}
        .checked=${live(checked)}
        ?disabled=${disabled}
        @change=${(event: Event) => onChange?.((event.currentTarget as HTMLInputElement).checked)}
      />
    </div>
  `
}

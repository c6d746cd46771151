/*
 * Builds the labelled text, number and multi-line inputs and the checkbox of the publish dialog as
 * lit-html templates. No state is kept here: the caller passes in the current value and gets edits
 * back through a callback.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

export interface TextField {
  readonly label: string
  readonly value: string
  readonly example?: string
  readonly onInput: (text: string) => void
}

export function textInput({ label, value, example = '', onInput }: TextField): TemplateResult {
  // live() compares with what the input really contains, not with the last rendered value. A
  // redraw thus also corrects a field whose typed text differs from the form's.
  return html`
    <label class="field"><span>${label}</span>
      <input class="input" .value=${live(value)} placeholder=${example} @input=${inputHandler(onInput)} />
    </label>
  `
}

/**
 * The value stays a string both ways. Browsers report '' while the typed text is no valid number,
 * and min doesn't keep anybody from typing -1.
 */
export function numberInput({ label, value, onInput }: TextField): TemplateResult {
  return html`
    <label class="field"><span>${label}</span>
      <input class="input" type="number" min="0" .value=${live(value)} @input=${inputHandler(onInput)} />
    </label>
  `
}

export function textArea({
  label,
  value,
  example = '',
  onInput,
  rows,
}: TextField & { readonly rows: number }): TemplateResult {
  return html`
    <label class="field"><span>${label}</span>
      <textarea class="input" rows=${rows} .value=${live(value)} placeholder=${example} @input=${inputHandler(onInput)}></textarea>
    </label>
  `
}

export function checkbox(label: string, isTicked: boolean, onChange: (isTicked: boolean) => void): TemplateResult {
  const change = (event: Event) => onChange((event.currentTarget as HTMLInputElement).checked)
  return html`<label class="checkbox"><input type="checkbox" .checked=${live(isTicked)} @change=${change} />${label}</label>`
}

function inputHandler(onInput: (text: string) => void): (event: Event) => void {
  return event => onInput((event.currentTarget as HTMLInputElement | HTMLTextAreaElement).value)
}

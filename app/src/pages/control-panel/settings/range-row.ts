/*
 * Renders a settings row whose value text follows the slider without a new render. The input
 * handler writes straight to the `output` element, and the next render sets it from `value` again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type Slider, slider } from '../../../components/slider.ts'

/**
 * `text` is left out because the row builds it: 0.5 with the unit 's' gives '0.5s'.
 */
export interface RangeRow extends Omit<Slider, 'text'> {
  readonly label: string
  readonly hint?: string
  readonly unit: string
  /** Labels for the two ends of the track. */
  readonly ends?: readonly [string, string]
}

/** A settings row with a slider and its value, which changes while the thumb moves. */
export function rangeRow({ label, hint, unit, ends, ...range }: RangeRow): TemplateResult {
  const follow = (event: Event) => {
    // `currentTarget` is the span with the listener, so the search stays within this row.
    const output = (event.currentTarget as HTMLElement).querySelector('output')
    if (output) output.value = `${(event.target as HTMLInputElement).value}${unit}`
  }
  // `live` compares this with what the element shows now, so a text that `follow` wrote is
  // replaced even if `value` is unchanged.
  const text = `${range.value}${unit}`
  return html`
    <div class="setting-row">
      <label for=${range.id}>
        ${label}
        ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
      </label>
      <span class="setting-range" @input=${follow}>
        ${slider({ ...range, text })}
        <output .value=${live(text)}></output>
        ${ends ? html`<span class="setting-ends"><span>${ends[0]}</span><span>${ends[1]}</span></span>` : nothing}
      </span>
    </div>
  `
}

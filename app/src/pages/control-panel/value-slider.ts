import { html, type TemplateResult } from 'lit-html'
import { type Slider, slider } from '../../components/slider.ts'

export interface ValueSlider extends Omit<Slider, 'text'> {
  readonly label: string
  /** Appended to the value, such as `°` or ` s`. */
  readonly unit?: string
}

/** Returns a slider with its name and value. The caller draws it again on each change. */
export function valueSlider({ label, unit = '', ...range }: ValueSlider): TemplateResult {
  const text = `${range.value}${unit}`
  return html`
    <div class="cp-value-row">
      <label for=${range.id}>${label}</label>
      <output for=${range.id}>${text}</output>
      ${slider({ ...range, text })}
    </div>
  `
}

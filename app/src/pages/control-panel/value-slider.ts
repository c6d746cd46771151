import { html, type TemplateResult } from 'lit-html'
import { type Slider, slider } from '../../components/slider.ts'

export interface ValueSlider extends Omit<Slider, 'text'> {
  readonly label: string
  /** Stands behind the value as it is, such as `°` or ` s`. */
  readonly unit?: string
}

/** A slider under its name and value. Whoever shows it draws it again while the thumb moves. */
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

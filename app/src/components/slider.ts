import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

export interface Slider {
  readonly id: string
  readonly min: number
  readonly max: number
  readonly step?: number
  readonly value: number
  /** The value for screen readers, such as "190 px". */
  readonly text?: string
  /** Fills the track from the middle, for values around zero. */
  readonly fromMiddle?: boolean
  /** Called while the thumb moves. */
  readonly onInput?: (value: number) => void
  /** Called when the thumb is released. */
  readonly onChange?: (value: number) => void
}

export function slider({ id, min, max, step = 1, value, text, fromMiddle, onInput, onChange }: Slider): TemplateResult {
  const show = (event: Event) => {
    const input = event.currentTarget as HTMLInputElement
    input.style.setProperty('--at', percent(input.valueAsNumber, min, max))
    onInput?.(input.valueAsNumber)
  }
  return html`
    <input
      class=${fromMiddle ? 'slider slider-middle' : 'slider'}
      type="range"
      id=${id}
      min=${min}
      max=${max}
      step=${step}
      aria-valuetext=${text ?? value}
      style="--at: ${percent(value, min, max)}"
      .value=${live(String(value))}
      @input=${show}
      @change=${(event: Event) => onChange?.((event.currentTarget as HTMLInputElement).valueAsNumber)}
    />
  `
}

function percent(value: number, min: number, max: number): string {
  return `${((value - min) / (max - min)) * 100}%`
}

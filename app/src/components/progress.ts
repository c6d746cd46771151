/*
 * Draws a labelled progress bar, with an optional line below it for a hint and an action, purely
 * from the values passed in.
 */
import { html, nothing, type TemplateResult } from 'lit-html'

export interface Progress {
  readonly text: string
  /** `waiting`: the duration is unknown. */
  readonly state: 'waiting' | 'running' | 'done' | 'failed'
  readonly percent?: number
  readonly hint?: string
  /** A link that cancels the work or tries again. */
  readonly action?: TemplateResult
}

export function progress({ text, state, percent = 0, hint, action }: Progress): TemplateResult {
  // `done` shows 100 whatever `percent` says. Otherwise 130 becomes 100, -5 becomes 0 and 42.6
  // becomes 43.
  const value = state === 'done' ? 100 : Math.round(Math.min(100, Math.max(0, percent)))
  // While waiting, the number, `aria-valuenow` and the width are all left out, which marks the bar
  // as indeterminate for screen readers.
  const known = state !== 'waiting'
  return html`
    <div data-state=${state}>
      <div class="progress-line">
        <span role="status">${text}</span>
        ${known ? html`<span>${value}%</span>` : nothing}
      </div>
      <div class="progress" role="progressbar" aria-label=${text} aria-valuenow=${known ? value : nothing}>
        <div class="progress-fill" style=${known ? `width: ${value}%` : ''}></div>
      </div>
      ${hint || action ? html`<div class="progress-line"><span class="field-hint">${hint}</span>${action}</div>` : nothing}
    </div>
  `
}

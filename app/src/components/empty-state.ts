import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

export interface EmptyState {
  readonly message: string
  readonly title?: string
  readonly icon?: string
  /** Something failed, as opposed to nothing being there. */
  readonly isError?: boolean
  /** What to do about it, such as a button. */
  readonly action?: TemplateResult
}

/** Fills an area that has nothing to show. */
export function emptyState(state: EmptyState): TemplateResult {
  return html`
    <div class="empty-state ${state.isError ? 'is-error' : ''}">
      ${icon(state.icon ?? (state.isError ? 'triangle-alert' : 'inbox'), state.isError ? '⚠️' : '📭')}
      ${state.title ? html`<strong>${state.title}</strong>` : nothing}
      <span>${state.message}</span>
      ${state.action ?? nothing}
    </div>
  `
}

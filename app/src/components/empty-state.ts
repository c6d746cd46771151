import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from './icon.ts'

export interface EmptyState {
  readonly message: string
  readonly title?: string
  readonly icon?: string
  /** True when loading has failed, false when the list is just empty. */
  readonly isError?: boolean
  /** A button that fixes the problem or adds the first entry. */
  readonly action?: TemplateResult
}

/** Message for an area without content. */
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

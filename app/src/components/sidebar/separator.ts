/*
 * Draws the divider row of the navigation as a lit-html template with a toggle and a delete
 * button. The template binds no listeners: clicks and drags have to be handled by code that finds
 * the row through its data attributes.
 */
import { html, type TemplateResult } from 'lit-html'
import { type NavSeparator, navEntryDomId } from './nav-layout.ts'

export interface SeparatorLook {
  readonly className: string
  readonly expandTitle: string
  readonly collapseTitle: string
  readonly deleteTitle: string
}

/** A divider that expands and collapses the entries below it. */
export function navSeparator(entry: NavSeparator, look: SeparatorLook): TemplateResult {
  const { id, collapsed } = entry
  // Names what a click will do, not the present state: a collapsed divider gets `expandTitle`,
  // while `aria-expanded` reports false.
  const title = collapsed ? look.expandTitle : look.collapseTitle
  return html`
    <div class="${look.className} ${collapsed ? 'is-collapsed' : ''}" draggable="true" title=${title}
      data-separator-id=${id} data-cp-nav-entry-id=${navEntryDomId(entry)}>
      <button class="nav-separator-toggle" type="button" aria-label=${title} aria-expanded=${!collapsed}>
        <span class="nav-caret">${collapsed ? '▸' : '▾'}</span>
      </button>
      <button class="nav-separator-delete" type="button" title=${look.deleteTitle} aria-label=${look.deleteTitle}
        data-cp-action="delete-nav-separator">×</button>
    </div>
  `
}

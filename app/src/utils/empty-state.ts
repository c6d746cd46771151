import { render } from 'lit-html'
import { emptyState } from '../components/empty-state.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

/** Replaces the whole content of a page area by the empty state. */
export function showEmpty(element: HTMLElement | null | undefined, message = i18n.t('common.noData', 'No data')): void {
  if (!element) return
  // An area that lit-html draws already is emptied by the drawing; its markers must stay
  if (!('_$litPart$' in element)) element.replaceChildren()
  render(emptyState({ message: inUserLanguage(message) }), element)
}

Object.assign(globalThis, { showEmpty })

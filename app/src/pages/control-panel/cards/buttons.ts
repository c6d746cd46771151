import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { cpUserData } from '../user-data.ts'
import type { CardRef } from './card-kind.ts'
import { dataAttributes } from './data-attributes.ts'

export interface ToolbarButton {
  readonly action: string
  readonly label: string
  readonly title: string
  /** Name of the icon, and the emoji that it replaces. */
  readonly icon: readonly [name: string, emoji: string]
  /** CSS classes beside the button's own. */
  readonly className?: string
}

export function toolbarButton(button: ToolbarButton): TemplateResult {
  const { action, label, title, className = '' } = button
  return html`
    <button class="cp-toolbar-btn ${className}" type="button" data-cp-action=${action} data-cp-interactive="1" title=${title}>${icon(...button.icon)}${label}</button>
  `
}

export function createFolderButton(): TemplateResult {
  const [label, title] = [i18n.t('cp.folder.folder'), i18n.t('cp.folder.newTitle')]
  return toolbarButton({ action: 'create-folder', label, title, icon: ['folder-plus', '📁+'] })
}

export interface CardButton {
  readonly action: string
  readonly title: string
  /** Text beside the icon. */
  readonly label?: string
  readonly icon: readonly [name: string, emoji: string]
  /** CSS classes beside the button's own. */
  readonly className?: string
  readonly isOn?: boolean
  /** Data attributes beside the card's id. */
  readonly data?: Readonly<Record<string, string>>
}

/** Returns a button whose clicks don't trigger the card around it. */
export function cardButton(card: CardRef, button: CardButton): TemplateResult {
  const { action, title, label = '', className = '', isOn = false, data = {} } = button
  return html`
    <button class="cp-action-btn ${className} ${isOn ? 'is-on' : ''}" type="button" title=${title} aria-label=${title}
      data-cp-action=${action} data-cp-interactive="1" ${dataAttributes({ [card.idKey]: card.id, ...data })}
    >${icon(...button.icon)}${label}</button>
  `
}

export function favoriteButton(card: CardRef): TemplateResult {
  const isFavorite = cpUserData.isFavorite(card.tabId, card.id)
  return star('toggle-favorite', isFavorite, i18n.t('cp.favorite'), { [card.idKey]: card.id })
}

/** Returns the star button, filled for a favourite card or folder. */
export function star(
  action: string,
  isFavorite: boolean,
  title: string,
  data: Readonly<Record<string, string>>,
): TemplateResult {
  const text = isFavorite ? i18n.t('cp.unfavorite') : title
  return html`
    <button class="cp-favorite-btn ${isFavorite ? 'active is-favorite' : ''}" type="button"
      title=${text} aria-label=${text} data-cp-action=${action} data-cp-interactive="1" ${dataAttributes(data)}
    ><span class="icon" aria-hidden="true">${isFavorite ? '⭐' : '☆'}</span></button>
  `
}

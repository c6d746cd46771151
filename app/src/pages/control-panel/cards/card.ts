import { html, nothing, type TemplateResult } from 'lit-html'
import { type ClassInfo, classMap } from 'lit-html/directives/class-map.js'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { joinedNames } from '../../../services/user-language.ts'
import type { Folder } from '../folder-store.ts'
import type { CardRef } from './card-kind.ts'
import type { CardView, GridPosition } from './card-rows.ts'
import { dataAttributes } from './data-attributes.ts'

/** The section in which a card is drawn. A card can be in a folder and in another section at the same time. */
export type CardSection =
  | { readonly section: 'favorites' }
  | { readonly section: 'assets'; readonly folders: readonly Folder[] }
  | { readonly section: 'folder'; readonly folderId: string }

export interface ItemCard {
  /** The tab's CSS class, and states such as `active` for what viewers see now. */
  readonly classes: ClassInfo
  readonly title: string
  readonly name: string
  /** False for cards that no workflow can run. */
  readonly isResource?: boolean
  /** Data attributes beside the card's id. */
  readonly data?: Readonly<Record<string, string>>
  /** Returns the rest of the card. Called only for cards near the view, since there can be thousands. */
  readonly details: () => CardDetails
}

export interface CardDetails {
  /** Image above the name. */
  readonly image?: TemplateResult
  /** Lines below the name. */
  readonly lines?: TemplateResult | typeof nothing
  readonly actions: TemplateResult
  /** Button that deletes or removes the card, apart from the other buttons. */
  readonly corner?: TemplateResult | typeof nothing
}

/** Draws a card. Redraws keep CSS classes that other code has set on the element, for example during a drag. */
export function itemCard(card: CardRef, view: ItemCard): CardView {
  const { classes, title, name, isResource = true } = view
  const resource = { wfResourceId: card.id, wfResourceType: card.itemType }
  const data = { [card.idKey]: card.id, ...(isResource ? resource : {}), ...view.data }
  const draw = (section: GridPosition | null) => {
    const details = section && view.details()
    return html`<article class="cp-card ${classMap(classes)}" tabindex="0" draggable="true" title=${title}
      aria-posinset=${section?.number ?? nothing} aria-setsize=${section?.count ?? nothing}
      aria-current=${classes.active ? 'true' : nothing} aria-busy=${classes['is-loading'] ? 'true' : nothing}
      ${dataAttributes(data)}
    >${details?.image ?? nothing}<div class="cp-card-name">${name}</div>${details ? belowName(details) : nothing}</article>`
  }
  return { id: card.id, draw }
}

function belowName({ lines = nothing, actions, corner = nothing }: CardDetails): TemplateResult {
  return html`
    ${lines}
    <div class="cp-card-actions ${corner === nothing ? '' : 'has-corner'}">${actions}</div>
    ${corner}
  `
}

export interface CornerAction {
  readonly action: string
  readonly title: string
  /** Whether the action deletes the card's file or record. The button then shows a bin. */
  readonly deletes: boolean
}

/** Inside a folder, the button removes the card from the folder. Elsewhere it has the action `elsewhere`; null means no button. */
export function cornerButton(
  card: CardRef,
  section: CardSection,
  elsewhere: CornerAction | null,
): TemplateResult | typeof nothing {
  if (section.section === 'folder') {
    const { folderId } = section
    const title = i18n.t('cp.folder.removeFromFolder')
    const removal = { action: 'remove-from-folder', title, deletes: false }
    return corner(removal, 'cp-folder-item-remove', { [card.idKey]: card.id, folderId })
  }
  return elsewhere ? corner(elsewhere, '', { [card.idKey]: card.id }) : nothing
}

function corner({ action, title, deletes }: CornerAction, className: string, data: Readonly<Record<string, string>>) {
  return html`
    <button class="cp-delete-btn cp-delete-btn--corner-right ${deletes ? 'is-bin' : ''} ${className}" type="button"
      title=${title} aria-label=${title} data-cp-action=${action} data-cp-interactive="1" ${dataAttributes(data)}
    >${deletes ? '🗑' : '×'}</button>
  `
}

/** Names the folders that a card belongs to, on cards outside of folders. */
export function folderBadge(section: CardSection): TemplateResult | typeof nothing {
  if (section.section !== 'assets' || section.folders.length === 0) return nothing
  const names = section.folders.map(({ name }) => name)
  const more = names.length > 2 ? ` +${names.length - 2}` : ''
  const title = i18n.t('cp.folder.belongsTo', { name: joinedNames(names) })
  return html`
    <div class="cp-card-folders" title=${title}>${icon('folder', '📁')}<span>${joinedNames(names.slice(0, 2))}${more}</span></div>
  `
}

export interface AddCard {
  readonly action: string
  readonly name: string
  readonly hint: string
  readonly className?: string
}

/** Returns the first card of a grid, which adds new cards. It can't be dragged. */
export function addCard({ action, name, hint, className = '' }: AddCard): TemplateResult {
  return html`
    <button class="cp-card cp-add-card ${className}" type="button" title=${name} data-cp-action=${action} data-cp-interactive="1">
      <span class="icon" aria-hidden="true" style="--icon: var(--i-plus); --icon-size: 22px">+</span>
      <span class="cp-card-name">${name}</span>
      <span class="cp-card-file">${hint}</span>
    </button>
  `
}

import { html, nothing, type TemplateResult } from 'lit-html'
import { type ClassInfo, classMap } from 'lit-html/directives/class-map.js'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Folder } from '../folder-store.ts'
import type { CardRef } from './card-kind.ts'
import type { CardView, PlaceInGrid } from './card-rows.ts'
import { dataAttributes } from './data-attributes.ts'

/** Where a card stands; the same one can stand in a folder too. */
export type CardPlace =
  | { readonly section: 'favorites' }
  | { readonly section: 'assets'; readonly folders: readonly Folder[] }
  | { readonly section: 'folder'; readonly folderId: string }

export interface ItemCard {
  /** The card's class, and its states such as `active` for what viewers see now. */
  readonly classes: ClassInfo
  readonly title: string
  readonly name: string
  /** False for cards that no workflow can run. */
  readonly isResource?: boolean
  /** More data attributes than the card's id. */
  readonly data?: Readonly<Record<string, string>>
  /** All else that is to be seen. Asked only while the card is near: there can be thousands. */
  readonly face: () => CardFace
}

export interface CardFace {
  /** Above the name, such as a `cp-card-thumb`. */
  readonly picture?: TemplateResult
  /** Below the name. */
  readonly lines?: TemplateResult | typeof nothing
  readonly actions: TemplateResult
  /** What takes the card away: last, and apart from the other buttons. */
  readonly corner?: TemplateResult | typeof nothing
}

/** Marks that others set on the element, for example while it is dragged, survive each redraw. */
export function itemCard(card: CardRef, view: ItemCard): CardView {
  const { classes, title, name, isResource = true } = view
  const resource = { wfResourceId: card.id, wfResourceType: card.itemType }
  const data = { [card.idKey]: card.id, ...(isResource ? resource : {}), ...view.data }
  const draw = (place: PlaceInGrid | null) => {
    const face = place && view.face()
    return html`<article class="cp-card ${classMap(classes)}" tabindex="0" draggable="true" title=${title}
      aria-posinset=${place?.number ?? nothing} aria-setsize=${place?.count ?? nothing}
      aria-current=${classes.active ? 'true' : nothing} aria-busy=${classes['is-loading'] ? 'true' : nothing}
      ${dataAttributes(data)}
    >${face?.picture ?? nothing}<div class="cp-card-name">${name}</div>${face ? belowName(face) : nothing}</article>`
  }
  return { id: card.id, draw }
}

function belowName({ lines = nothing, actions, corner = nothing }: CardFace): TemplateResult {
  return html`
    ${lines}
    <div class="cp-card-actions ${corner === nothing ? '' : 'has-corner'}">${actions}</div>
    ${corner}
  `
}

export interface CornerAction {
  readonly action: string
  readonly title: string
  readonly data?: Readonly<Record<string, string>>
}

/** Inside a folder it takes the card out of the folder; elsewhere it does what the tab says, or is not there. */
export function cornerButton(
  card: CardRef,
  place: CardPlace,
  elsewhere: CornerAction | null,
): TemplateResult | typeof nothing {
  const isInside = place.section === 'folder'
  const corner = isInside
    ? { action: 'remove-from-folder', title: i18n.t('cp.folder.removeFromFolder'), data: { folderId: place.folderId } }
    : elsewhere
  if (!corner) return nothing
  const { action, title, data } = corner
  return html`
    <button class="cp-delete-btn cp-delete-btn--corner-right ${isInside ? 'cp-folder-item-remove' : ''}" type="button"
      title=${title} aria-label=${title} data-cp-action=${action} data-cp-interactive="1"
      ${dataAttributes({ [card.idKey]: card.id, ...data })}>×</button>
  `
}

/** The folders that hold the card, where it stands outside of them. */
export function folderBadge(place: CardPlace): TemplateResult | typeof nothing {
  if (place.section !== 'assets' || place.folders.length === 0) return nothing
  const names = place.folders.map(({ name }) => name)
  const more = names.length > 2 ? ` +${names.length - 2}` : ''
  const title = i18n.t('cp.folder.belongsTo', { name: names.join('、') })
  return html`
    <div class="cp-card-folders" title=${title}>${icon('folder', '📁')}<span>${names.slice(0, 2).join('、')}${more}</span></div>
  `
}

export interface AddCard {
  readonly action: string
  readonly name: string
  readonly hint: string
  readonly className?: string
}

/** Stands first in the grid. It takes no part in dragging. */
export function addCard({ action, name, hint, className = '' }: AddCard): TemplateResult {
  return html`
    <button class="cp-card cp-add-card ${className}" type="button" title=${name} data-cp-action=${action} data-cp-interactive="1">
      <span class="icon" aria-hidden="true" style="--icon: var(--i-plus); --icon-size: 22px">+</span>
      <span class="cp-card-name">${name}</span>
      <span class="cp-card-file">${hint}</span>
    </button>
  `
}

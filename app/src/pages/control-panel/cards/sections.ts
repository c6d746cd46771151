import { html, nothing, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../components/empty-state.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Folder } from '../folder-store.ts'
import type { Arrangement } from './arrangement.ts'
import type { CardPlace } from './card.ts'
import { folderDataKey } from './card-kind.ts'
import type { CardRows, CardView } from './card-rows.ts'

export interface SectionsView<Card> {
  readonly rows: CardRows
  /** Marks the grids between whose cards one can be dragged to another place. */
  readonly reorderScope: string
  readonly cardAt: (card: Card, place: CardPlace) => CardView
  readonly folderCard: (folder: Folder) => TemplateResult
  /** Stands first in the lowest grid. */
  readonly addCard: TemplateResult | typeof nothing
  /** Only while there is no other card in it. */
  readonly addsOnlyFirst: boolean
  /** An open folder takes the place of everything else, also of the card that adds others while it is empty. */
  readonly opensAlone: boolean
  /** Whether the open folder has no cards at all, and not only none that are shown now. */
  readonly isFolderEmpty: boolean
  readonly titles: SectionTitles
  /** Ids of the lowest grid, by what it shows, where others look for it. */
  readonly gridIds: { readonly assets: string; readonly folder: string }
  /** Whether the heading of the cards outside of folders tells their number. */
  readonly countsAssets: boolean
}

export interface SectionTitles {
  readonly favorites: string
  readonly folders: string
  readonly assets: string
}

/** Favourites, folders, and below them the other cards or the inside of the open folder. */
export function renderFolderSections<Card>(arrangement: Arrangement<Card>, view: SectionsView<Card>): TemplateResult {
  const { favoriteFolders, favorites, folders, main } = arrangement
  const hasFavorites = favoriteFolders.length + favorites.length > 0
  const hasOthers = hasFavorites || folders.length > 0
  return html`
    ${hasFavorites ? favoritesSection(arrangement, view) : nothing}
    ${
      folders.length > 0
        ? html`
          ${hasFavorites ? divider : nothing}
          <section class="cp-grid-section cp-grid-section-folders">
            ${heading({ title: view.titles.folders, sign: sign('folder', '📁'), count: folders.length })}
            ${view.rows.grid(folderCards(folders, view))}
          </section>
        `
        : nothing
    }
    ${main.kind === 'folder' ? folderInside(main, view, hasOthers) : assets(main, view, hasOthers)}
  `
}

const divider = html`<div class="cp-grid-divider"></div>`

function favoritesSection<Card>({ favoriteFolders, favorites }: Arrangement<Card>, view: SectionsView<Card>) {
  const cards = favorites.map(card => view.cardAt(card, { section: 'favorites' }))
  const all = [...folderCards(favoriteFolders, view), ...cards]
  return html`
    <section class="cp-grid-section cp-grid-section-favorites">
      ${heading({ title: view.titles.favorites, sign: sign('star', '⭐'), count: all.length })}
      ${view.rows.grid(all, { scope: view.reorderScope })}
    </section>
  `
}

type Main<Card, Kind> = Extract<Arrangement<Card>['main'], { readonly kind: Kind }>

function assets<Card>({ cards, foldersOf }: Main<Card, 'assets'>, view: SectionsView<Card>, hasOthers: boolean) {
  const count = view.countsAssets ? cards.length : undefined
  return html`
    ${hasOthers ? divider : nothing}
    <section class="cp-grid-section cp-grid-section-raw">
      ${hasOthers ? heading({ title: view.titles.assets, count }) : nothing}
      ${lowestGrid(
        cards.map(card => view.cardAt(card, { section: 'assets', folders: foldersOf(card) })),
        view.gridIds.assets,
        view,
      )}
    </section>
  `
}

function folderInside<Card>({ folder, cards }: Main<Card, 'folder'>, view: SectionsView<Card>, hasOthers: boolean) {
  const back = html`
    <button class="cp-toolbar-btn" type="button" data-cp-action="close-folder" data-cp-interactive="1">← ${i18n.t('cp.back')}</button>
  `
  const members = cards.map(card => view.cardAt(card, { section: 'folder', folderId: folder.id }))
  return html`
    ${hasOthers ? divider : nothing}
    <section class="cp-grid-section cp-grid-section-folder-inside">
      ${heading({ title: folder.name, sign: html`${back}${sign('folder', '📁')}`, count: cards.length, className: 'cp-expr-folder-enter-header' })}
      ${cards.length > 0 || !view.opensAlone ? lowestGrid(members, view.gridIds.folder, view) : nothing}
      ${view.isFolderEmpty ? emptyFolder() : nothing}
    </section>
  `
}

/** The cards that belong in it stand outside. */
function emptyFolder(): TemplateResult {
  const [title, message] = [i18n.t('cp.folder.empty'), i18n.t('cp.folder.howToFill')]
  return emptyState({ icon: 'folder-open', title, message })
}

interface Heading {
  readonly title: string
  readonly sign?: TemplateResult
  readonly count?: number | undefined
  readonly className?: string
}

export function heading({ title, sign, count, className = '' }: Heading): TemplateResult {
  return html`
    <header class="cp-grid-section-header ${className}">
      ${sign ?? nothing}<span class="cp-grid-section-title">${title}</span>
      ${count === undefined ? nothing : html`<span class="cp-grid-section-count">(${count})</span>`}
    </header>
  `
}

function sign(name: string, emoji: string): TemplateResult {
  return html`<span class="icon cp-grid-section-icon" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}

function lowestGrid<Card>(cards: readonly CardView[], id: string, view: SectionsView<Card>): TemplateResult {
  const { addCard, addsOnlyFirst, reorderScope: scope, rows } = view
  const hasAddCard = addCard !== nothing && !(addsOnlyFirst && cards.length > 0)
  return rows.grid(hasAddCard ? [{ id: 'add', draw: () => addCard }, ...cards] : cards, { id, scope })
}

function folderCards(folders: readonly Folder[], view: Pick<SectionsView<never>, 'folderCard'>): readonly CardView[] {
  return folders.map(folder => ({ id: folderDataKey(folder.id), draw: () => view.folderCard(folder) }))
}

/*
 * Lays out a tab's cards as sections, each with a heading and a grid. `renderFolderSections` takes
 * an arrangement that is already sorted into groups and decides which sections, dividers and
 * headings appear. The cards themselves come from the callbacks in the view, and `rows.grid` turns
 * lists of card views into grids. The last section shows either the main cards or the open folder,
 * and its grid is the one that can hold the card for adding.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../components/empty-state.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Folder } from '../folder-store.ts'
import type { Arrangement } from './arrangement.ts'
import type { CardSection } from './card.ts'
import { folderDataKey } from './card-kind.ts'
import type { CardRows, CardView } from './card-rows.ts'

/**
 * Everything a tab supplies besides the arrangement. `Card` is the tab's own card type, which this
 * code only hands back to `cardAt` and `foldersOf`.
 */
export interface SectionsView<Card> {
  readonly rows: CardRows
  /** Cards can be dragged between grids with the same scope. */
  readonly reorderScope: string
  /**
   * One card may be asked for in several sections, for example among the favourites and in the
   * open folder. `section` tells the tab which drawing is meant.
   */
  readonly cardAt: (card: Card, section: CardSection) => CardView
  readonly folderCard: (folder: Folder) => TemplateResult
  /** First card of the last grid. Adds new cards. */
  readonly addCard: TemplateResult | typeof nothing
  /** Hides all other sections while a folder is open. An empty folder then hides `addCard`, too. */
  readonly opensAlone: boolean
  /** Whether the open folder has no cards, not even hidden ones. */
  readonly isFolderEmpty: boolean
  readonly titles: SectionTitles
  /** Element ids of the last grid, by its content. */
  readonly gridIds: { readonly assets: string; readonly folder: string }
  /** Whether the heading of the main cards shows their number. */
  readonly countsAssets: boolean
}

export interface SectionTitles {
  readonly favorites: string
  readonly folders: string
  readonly assets: string
}

/** Returns the sections: favourites, folders, then the other cards or those of the open folder. */
export function renderFolderSections<Card>(arrangement: Arrangement<Card>, view: SectionsView<Card>): TemplateResult {
  const { favoriteFolders, favorites, folders, main } = arrangement
  const hasFavorites = favoriteFolders.length + favorites.length > 0
  // Whether anything stands above the last section. Only then do the main cards need a divider and
  // a heading: without favourites and folders they are a bare grid.
  const hasOthers = hasFavorites || folders.length > 0
  // The grid of folders gets no scope, unlike those of the favourites and the main cards.
  return html`
    ${hasFavorites ? favoritesSection(arrangement, view) : nothing}
    ${
      folders.length > 0
        ? html`
          ${hasFavorites ? divider : nothing}
          <section class="cp-grid-section cp-grid-section-folders">
            ${heading({ title: view.titles.folders, titleIcon: titleIcon('folder', '📁'), count: folders.length })}
            ${view.rows.grid(folderCards(folders, view))}
          </section>
        `
        : nothing
    }
    ${main.kind === 'folder' ? openFolderSection(main, view, hasOthers) : assets(main, view, hasOthers)}
  `
}

/**
 * Has no values, so one template serves all places. Lit makes new elements for each use.
 */
const divider = html`<div class="cp-grid-divider"></div>`

function favoritesSection<Card>({ favoriteFolders, favorites }: Arrangement<Card>, view: SectionsView<Card>) {
  const cards = favorites.map(card => view.cardAt(card, { section: 'favorites' }))
  // Favourite folders come before favourite cards in one grid, and the count covers both: 2
  // folders and 3 cards give (5).
  const all = [...folderCards(favoriteFolders, view), ...cards]
  return html`
    <section class="cp-grid-section cp-grid-section-favorites">
      ${heading({ title: view.titles.favorites, titleIcon: titleIcon('star', '⭐'), count: all.length })}
      ${view.rows.grid(all, { scope: view.reorderScope })}
    </section>
  `
}

/**
 * Picks the variant of `main` by its `kind`, so that each section function gets only the fields
 * its variant has.
 */
type Main<Card, Kind> = Extract<Arrangement<Card>['main'], { readonly kind: Kind }>

function assets<Card>({ cards, foldersOf }: Main<Card, 'assets'>, view: SectionsView<Card>, hasOthers: boolean) {
  // Undefined leaves the number out, whereas 0 would be shown as (0).
  const count = view.countsAssets ? cards.length : undefined
  return html`
    ${hasOthers ? divider : nothing}
    <section class="cp-grid-section cp-grid-section-raw">
      ${hasOthers ? heading({ title: view.titles.assets, count }) : nothing}
      ${mainGrid(
        cards.map(card => view.cardAt(card, { section: 'assets', folders: foldersOf(card) })),
        view.gridIds.assets,
        view,
      )}
    </section>
  `
}

function openFolderSection<Card>(
  { folder, cards }: Main<Card, 'folder'>,
  view: SectionsView<Card>,
  hasOthers: boolean,
) {
  const back = html`
    <button class="cp-toolbar-btn" type="button" data-cp-action="close-folder" data-cp-interactive="1">← ${i18n.t('cp.back')}</button>
  `
  // Passes the folder's id along, so that the tab can tell which folder the card is drawn in.
  const members = cards.map(card => view.cardAt(card, { section: 'folder', folderId: folder.id }))
  // An empty `cards` doesn't mean an empty folder, as its cards may be hidden. With `opensAlone`
  // and only hidden cards, the heading with (0) is all that appears. Without `opensAlone` the grid
  // stays even with no cards, so that `addCard` remains reachable.
  return html`
    ${hasOthers ? divider : nothing}
    <section class="cp-grid-section cp-grid-section-folder-inside">
      ${heading({ title: folder.name, titleIcon: html`${back}${titleIcon('folder', '📁')}`, count: cards.length, className: 'cp-expr-folder-enter-header' })}
      ${cards.length > 0 || !view.opensAlone ? mainGrid(members, view.gridIds.folder, view) : nothing}
      ${view.isFolderEmpty ? emptyFolder() : nothing}
    </section>
  `
}

/** Shown in an open folder without cards, with an explanation of how to add some. */
function emptyFolder(): TemplateResult {
  const [title, message] = [i18n.t('cp.folder.empty'), i18n.t('cp.folder.howToFill')]
  return emptyState({ icon: 'folder-open', title, message })
}

interface Heading {
  readonly title: string
  readonly titleIcon?: TemplateResult
  readonly count?: number | undefined
  readonly className?: string
}

/**
 * Compares `count` with undefined and not for truth, so an empty section still shows (0).
 */
export function heading({ title, titleIcon, count, className = '' }: Heading): TemplateResult {
  return html`
    <header class="cp-grid-section-header ${className}">
      ${titleIcon ?? nothing}<span class="cp-grid-section-title">${title}</span>
      ${count === undefined ? nothing : html`<span class="cp-grid-section-count">(${count})</span>`}
    </header>
  `
}

/**
 * `name` becomes part of a CSS variable, such as `--i-star`, so a variable of that name must exist
 * for the icon to show.
 */
function titleIcon(name: string, emoji: string): TemplateResult {
  return html`<span class="icon cp-grid-section-icon" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}

function mainGrid<Card>(cards: readonly CardView[], id: string, view: SectionsView<Card>): TemplateResult {
  const { addCard, reorderScope: scope, rows } = view
  // The add card joins the grid as a view like the others, so no card may have the id 'add'.
  // Comparing with `nothing` avoids an empty first cell when a tab has no such card.
  return rows.grid(addCard === nothing ? cards : [{ id: 'add', draw: () => addCard }, ...cards], { id, scope })
}

/**
 * Needs only `folderCard`, which doesn't depend on the card type. The narrow `Pick` therefore
 * accepts the view of every tab.
 */
function folderCards(folders: readonly Folder[], view: Pick<SectionsView<never>, 'folderCard'>): readonly CardView[] {
  return folders.map(folder => ({ id: folderDataKey(folder.id), draw: () => view.folderCard(folder) }))
}

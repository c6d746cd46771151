import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { lazyBlocks, renderVisibleBlocks } from '../../../components/lazy-list.ts'

/** A card of a grid, drawn only when needed. */
export interface CardView {
  readonly id: string
  /** Draws the card. Without a position the card is far from view, and only its frame and name are drawn. */
  readonly draw: (position: GridPosition | null) => TemplateResult
}

/** Position of a card for screen readers, which only know the cards near the view. */
export interface GridPosition {
  readonly number: number
  readonly count: number
}

interface GridAttributes {
  /** Element id of the grid. */
  readonly id?: string
  /** Cards can be dragged between grids with the same scope. */
  readonly scope?: string
}

/** Number of cards drawn before the number of columns is known. */
const initialCards = 24

/** Lays out the cards of a tab in as many columns as fit. A tab can have thousands of cards. */
export class CardRows {
  readonly #redraw: () => void
  #widthObserver: ResizeObserver | undefined
  /** A weak reference, since the tab outlives its cards on the page, which can be thousands. */
  #observedGrid: WeakRef<Element> | undefined
  #columns = 0
  /** Counts changes of the column count. Each one makes new blocks, since the browser caches the height of a block. */
  #layoutVersion = 0
  /** Height in pixels, also used for rows that were never visible. Otherwise the list would shift while it loads. */
  #cardHeight = 0

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  grid(cards: readonly CardView[], { id, scope }: GridAttributes = {}): TemplateResult {
    const blocks = lazyBlocks({
      entries: this.#columns ? cards : cards.slice(0, initialCards),
      columns: this.#columns || 1,
      className: 'cp-grid-cards',
      keyOf: card => card.id,
      draw: (card, isNear, index) => card.draw(isNear ? { number: index + 1, count: cards.length } : null),
    })
    return html`
      <div class="cp-grid-cards" id=${id ?? nothing} data-cp-reorder-scope=${scope ?? nothing}
        style=${this.#cardHeight ? `--card-height: ${this.#cardHeight}px` : nothing}>${keyed(this.#layoutVersion, blocks)}</div>
    `
  }

  /**
   * Call this after each redraw. It watches the grid's width, and redraws before the browser shows a last row with
   * gaps.
   */
  observe(position: HTMLElement): void {
    const grid = position.querySelector('.cp-grid-cards')
    if (grid === (this.#observedGrid?.deref() ?? null)) return
    this.#observedGrid = grid ? new WeakRef(grid) : undefined
    this.#widthObserver?.disconnect()
    const containerRef = new WeakRef(position)
    let width = 0
    this.#widthObserver = new ResizeObserver(([entry]) => {
      const container = containerRef.deref()
      // The width is 0 while the panel is closed
      if (!container || !entry || entry.contentRect.width === 0 || entry.contentRect.width === width) return
      width = entry.contentRect.width
      this.#measure(container, entry.target)
    })
    if (grid) this.#widthObserver.observe(grid)
  }

  #measure(position: HTMLElement, grid: Element): void {
    const columns = getComputedStyle(grid).gridTemplateColumns.split(' ').length
    const cards = position.querySelectorAll('.list-block:not(.is-far) > .cp-card:not(.cp-folder-card)')
    const heights = Array.from(cards, card => card.getBoundingClientRect().height)
    const cardHeight = heights.length > 0 ? Math.min(...heights) : this.#cardHeight
    if (columns === this.#columns && cardHeight === this.#cardHeight) return
    if (this.#columns !== 0 && columns !== this.#columns) this.#layoutVersion += 1
    this.#columns = columns
    this.#cardHeight = cardHeight
    this.#redraw()
    renderVisibleBlocks(position)
  }
}

import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { inBlocks } from '../../../components/blocks.ts'
import { drawInSight } from '../../../components/while-near.ts'

/** A card as it stands among others. */
export interface CardView {
  readonly id: string
  /** Far from sight, where it has no place, its frame and its name are enough. */
  readonly draw: (place: PlaceInGrid | null) => TemplateResult
}

/** Who hears the page is told of near cards alone, and learns from them how many there are. */
export interface PlaceInGrid {
  readonly number: number
  readonly count: number
}

interface GridMarks {
  /** Where others look for it. */
  readonly id?: string
  /** Marks the grids between whose cards one can be dragged to another place. */
  readonly scope?: string
}

/** So many are drawn while the page is too young to know how many stand in a row. */
const cardsAtFirst = 24

/** Lays out the cards of a tab in as many columns as find room. There can be thousands. */
export class CardRows {
  readonly #redraw: () => void
  #widths: ResizeObserver | undefined
  /** Held weakly: the tab outlives its cards on the page, which can be thousands. */
  #measured: WeakRef<Element> | undefined
  #columns = 0
  /** The browser remembers how high each block was. With other columns that is wrong, so all blocks are new. */
  #widthsSeen = 0
  /** In pixels. Rows that were never seen take as much room, or the list would creep while it fills. */
  #cardHeight = 0

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  grid(cards: readonly CardView[], { id, scope }: GridMarks = {}): TemplateResult {
    const blocks = inBlocks({
      entries: this.#columns ? cards : cards.slice(0, cardsAtFirst),
      columns: this.#columns || 1,
      className: 'cp-grid-cards',
      keyOf: card => card.id,
      draw: (card, isNear, index) => card.draw(isNear ? { number: index + 1, count: cards.length } : null),
    })
    return html`
      <div class="cp-grid-cards" id=${id ?? nothing} data-cp-reorder-scope=${scope ?? nothing}
        style=${this.#cardHeight ? `--card-height: ${this.#cardHeight}px` : nothing}>${keyed(this.#widthsSeen, blocks)}</div>
    `
  }

  /** After each drawing. The browser tells of a width before it shows it, so nobody sees a block whose last row has gaps. */
  follow(place: HTMLElement): void {
    const grid = place.querySelector('.cp-grid-cards')
    if (grid === (this.#measured?.deref() ?? null)) return
    this.#measured = grid ? new WeakRef(grid) : undefined
    this.#widths?.disconnect()
    const held = new WeakRef(place)
    let width = 0
    this.#widths = new ResizeObserver(([entry]) => {
      const shown = held.deref()
      // A closed panel has no width
      if (!shown || !entry || entry.contentRect.width === 0 || entry.contentRect.width === width) return
      width = entry.contentRect.width
      this.#measure(shown, entry.target)
    })
    if (grid) this.#widths.observe(grid)
  }

  #measure(place: HTMLElement, grid: Element): void {
    const columns = getComputedStyle(grid).gridTemplateColumns.split(' ').length
    const cards = place.querySelectorAll('.list-block:not(.is-far) > .cp-card:not(.cp-folder-card)')
    const heights = Array.from(cards, card => card.getBoundingClientRect().height)
    const cardHeight = heights.length > 0 ? Math.min(...heights) : this.#cardHeight
    if (columns === this.#columns && cardHeight === this.#cardHeight) return
    if (this.#columns !== 0 && columns !== this.#columns) this.#widthsSeen += 1
    this.#columns = columns
    this.#cardHeight = cardHeight
    this.#redraw()
    drawInSight(place)
  }
}

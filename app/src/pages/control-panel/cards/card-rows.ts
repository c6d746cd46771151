import { html, nothing, type TemplateResult } from 'lit-html'
import { inBlocks } from '../../../components/blocks.ts'

/** A card as it stands among others. */
export interface CardView {
  readonly id: string
  /** Far from sight its frame and its name are enough. */
  readonly draw: (isNear: boolean) => TemplateResult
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
  #measured: Element | null = null
  #columns = 0

  constructor(redraw: () => void) {
    this.#redraw = redraw
  }

  grid(cards: readonly CardView[], { id, scope }: GridMarks = {}): TemplateResult {
    const blocks = inBlocks({
      entries: this.#columns ? cards : cards.slice(0, cardsAtFirst),
      columns: this.#columns || 1,
      className: 'cp-grid-cards',
      keyOf: card => card.id,
      draw: (card, isNear) => card.draw(isNear),
    })
    return html`
      <div class="cp-grid-cards" id=${id ?? nothing} data-cp-reorder-scope=${scope ?? nothing}>${blocks}</div>
    `
  }

  /** After each drawing. The browser tells of a width before it shows it, so nobody sees a block whose last row has gaps. */
  follow(place: HTMLElement): void {
    const grid = place.querySelector('.cp-grid-cards')
    if (grid === this.#measured) return
    this.#measured = grid
    this.#widths?.disconnect()
    this.#widths = new ResizeObserver(([entry]) => entry && this.#measure(entry))
    if (grid) this.#widths.observe(grid)
  }

  #measure({ target, contentRect }: ResizeObserverEntry): void {
    const columns = getComputedStyle(target).gridTemplateColumns.split(' ').length
    // A closed panel has no width
    if (contentRect.width === 0 || columns === this.#columns) return
    this.#columns = columns
    this.#redraw()
  }
}

import { render } from 'lit-html'
import type { WorkflowHost } from '../host.ts'
import { type RowRange, rowPitch, verticalList } from './vertical-list.ts'

/** Rows that are rendered above and below the view, so that scrolling seldom has to render more. */
const extraRows = 10

/** Renders the vertical list of steps, but only the rows in view. */
export class StepRows {
  readonly #host: WorkflowHost
  readonly #findBox: () => HTMLElement | null
  #drawn: RowRange = { first: 0, last: 0 }

  constructor(host: WorkflowHost, findBox: () => HTMLElement | null) {
    this.#host = host
    this.#findBox = findBox
  }

  /** The element of the vertical list. Null while the page shows the timeline. */
  get #box(): HTMLElement | null {
    return this.#host._viewMode === 'vertical' ? this.#findBox() : null
  }

  draw(): void {
    const box = this.#box
    if (!box) return
    this.#drawn = rowsIn(box, extraRows)
    render(verticalList(this.#host, this.#host._currentScript(), this.#drawn), box)
  }

  /** Renders the missing rows after the list was scrolled or resized. */
  drawMissing(): void {
    const visible = this.#box && rowsIn(this.#box, 0)
    if (visible && (visible.first < this.#drawn.first || visible.last > this.#drawn.last)) this.draw()
  }

  /** Scrolls just far enough to show the step. */
  reveal(stepId: string): void {
    const box = this.#box
    const index = this.#host._currentScript()?.steps.findIndex(({ id }) => id === stepId) ?? -1
    if (!box || index < 0) return
    const [top, bottom] = [index * rowPitch, (index + 1) * rowPitch]
    if (top < box.scrollTop) box.scrollTo({ top, behavior: 'smooth' })
    else if (bottom > box.scrollTop + box.clientHeight) {
      box.scrollTo({ top: bottom - box.clientHeight, behavior: 'smooth' })
    }
  }
}

function rowsIn({ scrollTop, clientHeight }: HTMLElement, extra: number): RowRange {
  return {
    first: Math.max(0, Math.floor(scrollTop / rowPitch) - extra),
    last: Math.ceil((scrollTop + clientHeight) / rowPitch) + extra,
  }
}

import { render } from 'lit-html'
import type { WorkflowHost } from '../host.ts'
import { type RowRange, rowPitch, verticalList } from './vertical-list.ts'

/** Rows beyond the view that are drawn, so that scrolling seldom has to. */
const spare = 10

/** The steps below each other on the page. They are drawn as far as they are in view. */
export class StepRows {
  readonly #host: WorkflowHost
  readonly #findBox: () => HTMLElement | null
  #drawn: RowRange = { first: 0, last: 0 }

  constructor(host: WorkflowHost, findBox: () => HTMLElement | null) {
    this.#host = host
    this.#findBox = findBox
  }

  /** Null while the page shows a timeline. */
  get #box(): HTMLElement | null {
    return this.#host._viewMode === 'vertical' ? this.#findBox() : null
  }

  draw(): void {
    const box = this.#box
    if (!box) return
    this.#drawn = rowsIn(box, spare)
    render(verticalList(this.#host, this.#host._currentScript(), this.#drawn), box)
  }

  /** The view has moved, or has another size. */
  lookAgain(): void {
    const seen = this.#box && rowsIn(this.#box, 0)
    if (seen && (seen.first < this.#drawn.first || seen.last > this.#drawn.last)) this.draw()
  }

  /** Scrolls as little as the step needs to be seen. */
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

function rowsIn({ scrollTop, clientHeight }: HTMLElement, beyond: number): RowRange {
  return {
    first: Math.max(0, Math.floor(scrollTop / rowPitch) - beyond),
    last: Math.ceil((scrollTop + clientHeight) / rowPitch) + beyond,
  }
}

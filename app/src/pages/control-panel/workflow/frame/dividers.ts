/*
 * Turns drags and arrow keys on a divider into a new sidebar width or split ratio. A Divider tells
 * how to measure and limit one size, and DividerHandler writes the result to the host's `_uiState`
 * and has the layout shown after each change. Saving waits for the drop of a drag, but follows
 * each arrow key at once.
 */
import { followPointer } from '../../../../utils/follow-pointer.ts'
import type { WorkflowHost, WorkflowLayout } from '../host.ts'
import { boundedSidebar, boundedSplit } from './layout.ts'

type SizeName = 'sidebarWidth' | 'splitRatio'

/** Describes a divider that the user drags to resize the areas beside it. */
interface Divider {
  readonly size: SizeName
  sizeAt(event: PointerEvent, area: DOMRect): number
  bounded(size: number, area: DOMRect): number
  /** What each arrow key adds to the size. */
  readonly keys: Readonly<Partial<Record<string, number>>>
}

export const sidebarDivider: Divider = {
  size: 'sidebarWidth',
  sizeAt: ({ clientX }, { left }) => clientX - left,
  bounded: (width, area) => boundedSidebar(width, area.width),
  keys: { ArrowLeft: -12, ArrowRight: 12 },
}

export const splitDivider: Divider = {
  size: 'splitRatio',
  // The share of the height above the pointer: with top 100 and height 400, a pointer at 300 gives
  // 0.5. The minimum of 1 prevents a division by zero.
  sizeAt: ({ clientY }, { top, height }) => (clientY - top) / Math.max(1, height),
  bounded: boundedSplit,
  keys: { ArrowUp: -0.05, ArrowDown: 0.05 },
}

type DividerHost = Pick<WorkflowHost, '_uiState' | '_saveUiState'> & { showLayout(): void }

/** Resizes the areas while the user drags a divider. The size is saved when the drag ends. */
export class DividerHandler implements EventListenerObject {
  readonly #host: DividerHost
  readonly #divider: Divider

  constructor(host: DividerHost, divider: Divider) {
    this.#host = host
    this.#divider = divider
  }

  handleEvent(event: Event): void {
    const handle = event.currentTarget as HTMLElement
    if (event instanceof KeyboardEvent) this.#pressKey(event, handle)
    else if (event instanceof PointerEvent && event.button <= 0) this.#drag(event, handle)
  }

  #drag(press: PointerEvent, handle: HTMLElement): void {
    // Measured once per drag, so that all its moves refer to the same rectangle.
    const area = areaOf(handle)
    // A cancelled drag returns to this size, and nothing is saved.
    const before = this.#host._uiState[this.#divider.size]
    followPointer(press, handle, {
      slack: 1,
      move: event => this.#resize(this.#divider.sizeAt(event, area), area),
      drop: () => this.#host._saveUiState(),
      cancel: () => this.#resize(before, area),
    })
  }

  #pressKey(event: KeyboardEvent, handle: HTMLElement): void {
    const change = this.#divider.keys[event.key]
    // Other keys keep their usual effect in the browser.
    if (change === undefined) return
    event.preventDefault()
    this.#resize(this.#host._uiState[this.#divider.size] + change, areaOf(handle))
    this.#host._saveUiState()
  }

  #resize(size: number, area: DOMRect): void {
    const change: Partial<WorkflowLayout> = { [this.#divider.size]: this.#divider.bounded(size, area) }
    Object.assign(this.#host._uiState, change)
    this.#host.showLayout()
  }
}

function areaOf(handle: HTMLElement): DOMRect {
  return (handle.parentElement ?? handle).getBoundingClientRect()
}

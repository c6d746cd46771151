import type { Movable, Side } from './order.ts'
import type { PublishForm } from './publish-form.ts'

const scrollStep = 18

/** Lets the creator sort the list by dragging. The dragged entry moves in the list at once, before it is dropped. */
export class OrderDragHandler implements EventListenerObject {
  readonly #form: PublishForm
  readonly #redraw: () => void
  #dragged: Movable | null = null

  constructor(form: PublishForm, redraw: () => void) {
    this.#form = form
    this.#redraw = redraw
  }

  isDragged(kind: Movable['kind'], id: string): boolean {
    return this.#dragged?.kind === kind && this.#dragged.id === id
  }

  handleEvent(event: Event): void {
    if (!(event instanceof DragEvent)) return
    if (event.type === 'dragstart') this.#startDrag(event)
    else if (event.type === 'dragend') this.#endDrag()
    else if (this.#dragged) this.#dragOver(event, this.#dragged)
  }

  #startDrag(event: DragEvent): void {
    const below = document.elementFromPoint(event.clientX, event.clientY)
    // Don't start a drag on a checkbox or another control
    const dragged = below?.closest('input, button, select, textarea') ? null : movableAt(event.target)
    if (!dragged || !event.dataTransfer) {
      event.preventDefault()
      return
    }
    this.#dragged = dragged
    event.dataTransfer.effectAllowed = 'move'
    event.dataTransfer.setData('text/plain', '')
    // Redraw later: the browser's drag image would otherwise show the entry as being dragged
    setTimeout(this.#redraw)
  }

  #dragOver(event: DragEvent, dragged: Movable): void {
    event.preventDefault()
    if (event.type !== 'dragover') return
    scrollAtEdge(event)
    const element = elementAt(event.target, dragged)
    const target = movableAt(element)
    if (!element || !target || target.id === dragged.id) return
    this.#form.move(dragged, target, sideOf(event, element))
    this.#redraw()
  }

  /**
   * Ends the drag wherever the pointer is. The entry stays at its current position, and the presets are numbered again.
   */
  #endDrag(): void {
    if (!this.#dragged) return
    this.#dragged = null
    this.#form.numberPresets()
    this.#redraw()
  }
}

/** Returns the list element under the pointer. While a folder is dragged, only whole folders count. */
function elementAt(target: EventTarget | null, dragged: Movable): HTMLElement | null {
  const selector = dragged.kind === 'group' ? '.publish-group' : '.publish-row'
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null
}

function movableAt(target: EventTarget | null): Movable | null {
  const element = target instanceof Element ? target.closest<HTMLElement>('.publish-row, .publish-group') : null
  const groupKey = element?.closest<HTMLElement>('.publish-group')?.dataset.groupKey ?? ''
  const { scriptId } = element?.dataset ?? {}
  if (!element) return null
  return scriptId ? { kind: 'script', id: scriptId, groupKey } : { kind: 'group', id: groupKey }
}

function sideOf({ clientY }: DragEvent, element: HTMLElement): Side {
  const { top, height } = element.getBoundingClientRect()
  return clientY > top + height / 2 ? 'after' : 'before'
}

function scrollAtEdge({ clientY, currentTarget }: DragEvent): void {
  const list = currentTarget as HTMLElement
  const { top, bottom, height } = list.getBoundingClientRect()
  const band = Math.min(56, Math.max(28, height / 5))
  if (clientY < top + band) list.scrollTop -= scrollStep
  else if (clientY > bottom - band) list.scrollTop += scrollStep
}

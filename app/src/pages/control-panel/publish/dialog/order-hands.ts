/*
 * Handles drag sorting of the folders and workflows in the publish list. A single listener object
 * receives the drag events and remembers the dragged entry from dragstart to dragend. In between,
 * each dragover may move the entry within the form and redraw, so the form holds the current order
 * and a drop has nothing left to do. The presets are numbered once, at the end.
 */
import type { Movable, Side } from './order.ts'
import type { PublishForm } from './publish-form.ts'

const scrollStep = 18

/** Lets the creator arrange the list. What is dragged stands at once where it will land. */
export class OrderHands implements EventListenerObject {
  readonly #form: PublishForm
  readonly #redraw: () => void
  /**
   * Null unless a drag has begun in this list. Drags from elsewhere, such as files, are therefore
   * ignored.
   */
  #held: Movable | null = null

  constructor(form: PublishForm, redraw: () => void) {
    this.#form = form
    this.#redraw = redraw
  }

  isHeld(kind: Movable['kind'], id: string): boolean {
    return this.#held?.kind === kind && this.#held.id === id
  }

  handleEvent(event: Event): void {
    if (!(event instanceof DragEvent)) return
    if (event.type === 'dragstart') this.#lift(event)
    else if (event.type === 'dragend') this.#letGo()
    else if (this.#held) this.#carry(event, this.#held)
  }

  #lift(event: DragEvent): void {
    // The target of dragstart is the draggable element, not the control inside it that was
    // pressed, so the pointer position has to tell.
    const below = document.elementFromPoint(event.clientX, event.clientY)
    // Somebody who slips on a checkbox wants no other order
    const held = below?.closest('input, button, select, textarea') ? null : movableAt(event.target)
    if (!held || !event.dataTransfer) {
      event.preventDefault()
      return
    }
    this.#held = held
    event.dataTransfer.effectAllowed = 'move'
    event.dataTransfer.setData('text/plain', '')
    // Any earlier, the picture under the pointer would have the marks, too
    setTimeout(this.#redraw)
  }

  #carry(event: DragEvent, held: Movable): void {
    // Applies to the other drag events too, so that the list accepts the drop. Only dragover
    // scrolls and moves.
    event.preventDefault()
    if (event.type !== 'dragover') return
    scrollAtEdge(event)
    const element = elementAt(event.target, held)
    const target = movableAt(element)
    // After a move the pointer is often above the dragged entry itself, which is no target.
    if (!element || !target || target.id === held.id) return
    this.#form.move(held, target, sideOf(event, element))
    this.#redraw()
  }

  /** Wherever it was let go, it stays where it stands, and the numbers say so. */
  #letGo(): void {
    if (!this.#held) return
    this.#held = null
    this.#form.numberPresets()
    this.#redraw()
  }
}

/** A folder passes over whole folders. */
function elementAt(target: EventTarget | null, held: Movable): HTMLElement | null {
  // A dragged folder above a row of another folder thus targets that whole folder.
  const selector = held.kind === 'group' ? '.publish-group' : '.publish-row'
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null
}

function movableAt(target: EventTarget | null): Movable | null {
  const element = target instanceof Element ? target.closest<HTMLElement>('.publish-row, .publish-group') : null
  const groupKey = element?.closest<HTMLElement>('.publish-group')?.dataset.groupKey ?? ''
  // Rows carry a script id and folders don't, which decides the kind. A row also gets the key of
  // its surrounding folder, to which withMoved() confines its moves.
  const { scriptId } = element?.dataset ?? {}
  if (!element) return null
  return scriptId ? { kind: 'script', id: scriptId, groupKey } : { kind: 'group', id: groupKey }
}

function sideOf({ clientY }: DragEvent, element: HTMLElement): Side {
  const { top, height } = element.getBoundingClientRect()
  // With top 100 and height 40 the middle is 120: a pointer at 121 gives 'after', at 120 still
  // 'before'.
  return clientY > top + height / 2 ? 'after' : 'before'
}

function scrollAtEdge({ clientY, currentTarget }: DragEvent): void {
  const list = currentTarget as HTMLElement
  const { top, bottom, height } = list.getBoundingClientRect()
  // A fifth of the list's height, within 28 to 56 pixels: 40 for a height of 200, but 28 for 100
  // and 56 for 400.
  const band = Math.min(56, Math.max(28, height / 5))
  if (clientY < top + band) list.scrollTop -= scrollStep
  else if (clientY > bottom - band) list.scrollTop += scrollStep
}

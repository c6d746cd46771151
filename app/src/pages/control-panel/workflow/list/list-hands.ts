/*
 * Lets rows of the workflow list be carried to another place and clicked from the keyboard. Events
 * come in through `handleEvent`, which expects to be attached to the list element. While a row is
 * held, `#carry` works out the place under the pointer on each drag event, shows it with a mark,
 * and on `drop` hands the move to `#move`. Keys take a shorter path: they need no held row, and go
 * from the focused row straight to a move or a click.
 */
import type { WorkflowHost } from '../host.ts'
import {
  carryOut,
  type DropSide,
  type ListEntry,
  type ListMove,
  type ListPlace,
  moveOf,
  ordersOf,
  stepOf,
} from './list-moves.ts'

const entryType = 'application/x-workflow-list-item'
const marks = ['is-drag-over-before', 'is-drag-over-after', 'drag-over']
const entrySelector = '.cp-wf-script-item, .cp-wf-folder-head'

/** Lets the user arrange the workflow list, with the mouse or with Alt and the arrow keys. */
export class ListHands implements EventListenerObject {
  readonly #host: WorkflowHost
  /**
   * Null between drags. The element is kept along with the entry so that `#letGo` can take
   * `is-dragging` off the same row that `#lift` put it on.
   */
  #held: { readonly entry: ListEntry; readonly element: HTMLElement } | null = null

  constructor(host: WorkflowHost) {
    this.#host = host
  }

  handleEvent(event: Event): void {
    const list = event.currentTarget as HTMLElement
    if (event instanceof KeyboardEvent) this.#press(event)
    else if (event.type === 'dragstart') this.#lift(event as DragEvent)
    else if (event.type === 'dragend') this.#letGo(list)
    else if (this.#held) this.#carry(event as DragEvent, list)
  }

  /** A folder is taken by its head; what lies in it otherwise stays. */
  #lift({ target, dataTransfer }: DragEvent): void {
    const element = target as HTMLElement
    const entry = element.matches(entrySelector) ? entryOf(element) : null
    if (!entry || !dataTransfer) return
    this.#held = { entry, element }
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(entryType, JSON.stringify(entry))
    element.classList.add('is-dragging')
  }

  #carry(event: DragEvent, list: HTMLElement): void {
    // Old marks go first on each event, so at most the place under the pointer is marked, and
    // leaving a row needs no handling of its own.
    clearMarks(list)
    const { entry } = this.#held ?? {}
    const place = placeOf(event, list)
    // A row that moves into a folder is drawn anew, and does not tell of its end
    if (event.type === 'drop') this.#letGo(list)
    // The index counts the list without the carried entry. With a root of workflows a and b,
    // dropping a on the lower half of b gives 0 + 1 = 1.
    const move = entry && place && moveOf(entry, place, ordersOf(this.#host.store))
    if (!move) return
    event.preventDefault()
    if (event.type === 'drop') this.#move(entry, move)
    else if (event.type === 'dragover') mark(event, move)
  }

  #letGo(list: HTMLElement): void {
    this.#held?.element.classList.remove('is-dragging')
    this.#held = null
    clearMarks(list)
  }

  #press(event: KeyboardEvent): void {
    const row = event.target as HTMLElement
    const entry = row.matches(entrySelector) ? entryOf(row) : null
    if (!entry) return
    // Other keys give undefined, so Alt with such a key makes no move and keeps its usual effect.
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    const move = event.altKey && by ? stepOf(entry, by, ordersOf(this.#host.store)) : null
    const isPress = !event.altKey && !event.ctrlKey && ['Enter', ' '].includes(event.key) && !event.repeat
    if (!move && !isPress) return
    // Reached only when the key does something here. Otherwise Space would also scroll the page.
    event.preventDefault()
    event.stopPropagation()
    if (move) {
      this.#move(entry, move)
      document.activeElement?.scrollIntoView({ block: 'nearest' })
    } else row.click()
  }

  #move(entry: ListEntry, move: ListMove): void {
    // Draws only when `carryOut` reports a change.
    if (carryOut(this.#host.store, entry, move)) this.#host._renderWithScroll(true)
  }
}

/**
 * Works for rows and folder heads alike. Buttons in a row carry the same data attributes, so
 * callers first make sure that the element matches `entrySelector`.
 */
function entryOf({ dataset }: HTMLElement): ListEntry | null {
  const { scriptId, folderId } = dataset
  if (scriptId) return { type: 'script', id: scriptId, folderId: folderId ?? null }
  return folderId ? { type: 'folder', id: folderId } : null
}

/** Null for a drag that goes over something else. */
function placeOf(event: DragEvent, list: HTMLElement): ListPlace | null {
  const target = event.target as HTMLElement
  const row = target.closest<HTMLElement>(entrySelector)
  const entry = row && entryOf(row)
  if (entry?.type === 'script')
    return { at: 'script', id: entry.id, folderId: entry.folderId, side: sideOf(event, row) }
  if (entry) return { at: 'folder-head', id: entry.id, side: sideOf(event, row) }
  const { folderId } = target.closest<HTMLElement>('.cp-wf-folder')?.dataset ?? {}
  if (folderId) return { at: 'folder-body', id: folderId }
  // The bare list stands for the end of the root. Any other element outside rows and folders is no
  // place at all.
  return target === list ? { at: 'background' } : null
}

/**
 * Compares the pointer with the middle of the row: with top 200 and height 30 the border is 215,
 * and 215 itself is still `before`.
 */
function sideOf({ clientY }: DragEvent, element: HTMLElement | null): DropSide {
  const { top = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
  return clientY > top + height / 2 ? 'after' : 'before'
}

/** A line where the entry would stand, or the whole folder that takes it in. */
function mark(event: DragEvent, move: ListMove): void {
  const target = event.target as HTMLElement
  const row = target.closest<HTMLElement>(entrySelector)
  // Without an index the entry goes to the end of the folder, so no single row can show the place,
  // and the folder's head is marked instead.
  const isIntoFolder = move.folderId !== null && move.index === null
  if (isIntoFolder) target.closest('.cp-wf-folder')?.querySelector('.cp-wf-folder-head')?.classList.add('drag-over')
  else row?.classList.add(`is-drag-over-${sideOf(event, row)}`)
}

function clearMarks(list: HTMLElement): void {
  // `join()` puts commas between the class selectors, so one query finds elements with any of the
  // marks.
  for (const marked of list.querySelectorAll(marks.map(name => `.${name}`).join())) marked.classList.remove(...marks)
}

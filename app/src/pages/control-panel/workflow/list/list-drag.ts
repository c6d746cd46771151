/*
 * Turns drag and keyboard events of the workflow list into moves in the store. `handleEvent`
 * routes each event; a drag remembers its row from `dragstart` until `drop` or `dragend`, and both
 * kinds of input end in `#move`, which redraws after a change. The place under the pointer is read
 * from the rows' data attributes, and `moveOf` turns it into a folder and an index. The handler
 * has to be registered on the list element itself, because `currentTarget` is taken as the list.
 */
import type { WorkflowHost } from '../host.ts'
import {
  applyMove,
  type DropPosition,
  type DropSide,
  type ListEntry,
  type ListMove,
  moveBy,
  moveOf,
  ordersOf,
} from './list-moves.ts'

const entryType = 'application/x-workflow-list-item'
/**
 * `unmarkDropTargets` finds marked elements by these names, so a class that `markDropTarget` adds
 * must be listed here, or it stays on the row.
 */
const dropTargetClasses = ['is-drag-over-before', 'is-drag-over-after', 'drag-over']
const entrySelector = '.cp-wf-script-item, .cp-wf-folder-head'

/** Lets the user reorder the workflow list by dragging, or with Alt and the arrow keys. */
export class ListDragHandler implements EventListenerObject {
  readonly #host: WorkflowHost
  /**
   * Set only while a row of this list is dragged. For a drag from elsewhere it stays null, and
   * `handleEvent` passes over its `dragover` and `drop`.
   */
  #dragged: { readonly entry: ListEntry; readonly element: HTMLElement } | null = null

  constructor(host: WorkflowHost) {
    this.#host = host
  }

  handleEvent(event: Event): void {
    const list = event.currentTarget as HTMLElement
    if (event instanceof KeyboardEvent) this.#pressKey(event)
    else if (event.type === 'dragstart') this.#startDrag(event as DragEvent)
    else if (event.type === 'dragend') this.#endDrag(list)
    else if (this.#dragged) this.#dragOver(event as DragEvent, list)
  }

  /** Starts a drag. Folders are dragged by their heads. */
  #startDrag({ target, dataTransfer }: DragEvent): void {
    const element = target as HTMLElement
    const entry = element.matches(entrySelector) ? entryOf(element) : null
    if (!entry || !dataTransfer) return
    this.#dragged = { entry, element }
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(entryType, JSON.stringify(entry))
    element.classList.add('is-dragging')
  }

  #dragOver(event: DragEvent, list: HTMLElement): void {
    unmarkDropTargets(list)
    // The entry is taken out here because `#endDrag` clears `#dragged` before the move is made.
    const { entry } = this.#dragged ?? {}
    const position = dropPositionOf(event, list)
    // A row that moves into a folder is replaced by a new element, so its `dragend` never comes
    if (event.type === 'drop') this.#endDrag(list)
    const move = entry && position && moveOf(entry, position, ordersOf(this.#host.store))
    if (!move) return
    // The browser allows a drop only where `dragover` is cancelled, so a place without a move is
    // left uncancelled.
    event.preventDefault()
    if (event.type === 'drop') this.#move(entry, move)
    else if (event.type === 'dragover') markDropTarget(event, move)
  }

  #endDrag(list: HTMLElement): void {
    this.#dragged?.element.classList.remove('is-dragging')
    this.#dragged = null
    unmarkDropTargets(list)
  }

  #pressKey(event: KeyboardEvent): void {
    const row = event.target as HTMLElement
    // `matches` instead of `closest`: a key pressed on a button inside the row belongs to that
    // button.
    const entry = row.matches(entrySelector) ? entryOf(row) : null
    if (!entry) return
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    const move = event.altKey && by ? moveBy(entry, by, ordersOf(this.#host.store)) : null
    // Rows aren't native buttons, so Enter and Space have to be turned into a click. A held key
    // clicks once, while a held Alt+arrow goes on moving the row.
    const isPress = !event.altKey && !event.ctrlKey && ['Enter', ' '].includes(event.key) && !event.repeat
    if (!move && !isPress) return
    event.preventDefault()
    event.stopPropagation()
    if (move) {
      this.#move(entry, move)
      // Drawing may have replaced `row`, so the element that has the focus now is scrolled to.
      document.activeElement?.scrollIntoView({ block: 'nearest' })
    } else row.click()
  }

  #move(entry: ListEntry, move: ListMove): void {
    if (applyMove(this.#host.store, entry, move)) this.#host._renderWithScroll(true)
  }
}

/**
 * The workflow id is checked first, because a row inside a folder carries both ids. With only a
 * folder id it is a folder.
 */
function entryOf({ dataset }: HTMLElement): ListEntry | null {
  const { scriptId, folderId } = dataset
  if (scriptId) return { type: 'script', id: scriptId, folderId: folderId ?? null }
  return folderId ? { type: 'folder', id: folderId } : null
}

/** Returns the position in the list under the pointer. Null when the pointer is over something else. */
function dropPositionOf(event: DragEvent, list: HTMLElement): DropPosition | null {
  const target = event.target as HTMLElement
  // The nearest row wins over the folder around it. Only a spot in a folder outside its head and
  // rows counts as the folder's body.
  const row = target.closest<HTMLElement>(entrySelector)
  const entry = row && entryOf(row)
  if (entry?.type === 'script')
    return { at: 'script', id: entry.id, folderId: entry.folderId, side: sideOf(event, row) }
  if (entry) return { at: 'folder-head', id: entry.id, side: sideOf(event, row) }
  const { folderId } = target.closest<HTMLElement>('.cp-wf-folder')?.dataset ?? {}
  if (folderId) return { at: 'folder-body', id: folderId }
  return target === list ? { at: 'background' } : null
}

/**
 * The exact middle still counts as before: for a row at top 100 with height 40, a pointer at 120
 * gives `before` and 121 gives `after`.
 */
function sideOf({ clientY }: DragEvent, element: HTMLElement | null): DropSide {
  const { top = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
  return clientY > top + height / 2 ? 'after' : 'before'
}

/** Marks where the dragged entry would go: a line beside a row, or the whole folder. */
function markDropTarget(event: DragEvent, move: ListMove): void {
  const target = event.target as HTMLElement
  const row = target.closest<HTMLElement>(entrySelector)
  // A drop on a workflow inside a folder has an index and gets a line; a drop on the folder's head
  // or body has none, and highlights the head.
  const isIntoFolder = move.folderId !== null && move.index === null
  if (isIntoFolder) target.closest('.cp-wf-folder')?.querySelector('.cp-wf-folder-head')?.classList.add('drag-over')
  else row?.classList.add(`is-drag-over-${sideOf(event, row)}`)
}

function unmarkDropTargets(list: HTMLElement): void {
  for (const marked of list.querySelectorAll(dropTargetClasses.map(name => `.${name}`).join()))
    marked.classList.remove(...dropTargetClasses)
}

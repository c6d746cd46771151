/*
 * Turns the browser's drag events on a list into one call of `move`. The listeners sit on the list
 * itself, so entries may be rendered again without binding anew. They share the id of the dragged
 * entry, which is set at the start of a drag and cleared by a drop or the end of the drag.
 */
import type { DropPosition, MoveEntry } from './nav-layout.ts'

/** Makes the entries of a list draggable. Each entry needs `data-cp-nav-entry-id`. */
export function bindNavDrag(list: HTMLElement, move: MoveEntry): void {
  // Undefined unless an entry of this list is being dragged, so drags from elsewhere are ignored.
  let draggedId: string | undefined

  list.addEventListener('dragstart', event => {
    const entry = entryAt(event)
    draggedId = entry?.dataset.cpNavEntryId
    if (!entry || !draggedId || !event.dataTransfer) return
    event.dataTransfer.effectAllowed = 'move'
    event.dataTransfer.setData('text/plain', draggedId)
    entry.classList.add('is-dragging')
  })

  list.addEventListener('dragover', event => {
    const target = entryAt(event)
    clearDropMarkers(list)
    if (!draggedId || !target || target.dataset.cpNavEntryId === draggedId) return
    // Without this the browser refuses the drop and sends no `drop` event.
    event.preventDefault()
    target.classList.add(`is-drag-over-${dropPosition(event, target)}`)
  })

  list.addEventListener('dragleave', event => {
    // This event also fires when the pointer moves between children of one entry, where the marker
    // must stay.
    if (!entryAt(event)?.contains(event.relatedTarget as Node | null)) clearDropMarkers(list)
  })

  list.addEventListener('drop', event => {
    const target = entryAt(event)
    // Copied first, because `end` clears `draggedId`.
    const movedId = draggedId
    end()
    if (!movedId || !target?.dataset.cpNavEntryId) return
    event.preventDefault()
    move(movedId, target.dataset.cpNavEntryId, dropPosition(event, target))
  })

  list.addEventListener('dragend', end)

  function end() {
    draggedId = undefined
    clearDropMarkers(list)
    list.querySelector('.is-dragging')?.classList.remove('is-dragging')
  }
}

function entryAt(event: DragEvent): HTMLElement | null {
  return (event.target as Element | null)?.closest?.<HTMLElement>('[data-cp-nav-entry-id]') ?? null
}

function dropPosition(event: DragEvent, target: HTMLElement): DropPosition {
  const { top, height } = target.getBoundingClientRect()
  // With a top of 100 and a height of 40, 121 gives `after`, and 120 still gives `before`.
  return event.clientY > top + height / 2 ? 'after' : 'before'
}

function clearDropMarkers(list: HTMLElement): void {
  for (const marked of list.querySelectorAll('.is-drag-over-before, .is-drag-over-after')) {
    marked.classList.remove('is-drag-over-before', 'is-drag-over-after')
  }
}

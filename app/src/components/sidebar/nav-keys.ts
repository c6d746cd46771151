import type { MoveEntry } from './nav-layout.ts'

/**
 * Moves the focused entry with Alt and an arrow key. `move` renders the list again, so the focus is restored
 * afterwards.
 */
export function bindNavKeys(list: HTMLElement, move: MoveEntry): void {
  list.addEventListener('keydown', event => {
    const down = event.key === 'ArrowDown'
    if (!event.altKey || (!down && event.key !== 'ArrowUp')) return
    const entries = [...list.querySelectorAll<HTMLElement>('[data-cp-nav-entry-id]')]
    const moved = entries.findIndex(entry => entry.contains(event.target as HTMLElement))
    const movedId = entries[moved]?.dataset.cpNavEntryId
    const targetId = entries[moved + (down ? 1 : -1)]?.dataset.cpNavEntryId
    if (!movedId || !targetId) return
    event.preventDefault()
    move(movedId, targetId, down ? 'after' : 'before')
    const drawn = list.querySelector<HTMLElement>(`[data-cp-nav-entry-id="${movedId}"]`)
    ;(drawn?.querySelector<HTMLElement>('.nav-separator-toggle') ?? drawn)?.focus()
  })
}

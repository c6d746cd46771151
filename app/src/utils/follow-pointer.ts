/** Handlers for a drag with the pointer. */
export interface PointerDrag {
  /** Pixels that the pointer must move before a press becomes a drag. */
  readonly slack: number
  move(event: PointerEvent): void
  drop(): void
  /** Called when the user presses Escape or the system ends the drag. Undo what `move` has changed. */
  cancel(): void
}

export function followPointer(press: PointerEvent, box: HTMLElement, drag: PointerDrag): void {
  const lifetime = new AbortController()
  const { signal } = lifetime
  let isDragging = false
  const isOurs = (event: PointerEvent) => event.pointerId === press.pointerId
  const move = (event: PointerEvent) => {
    const isFar = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) >= drag.slack
    if (!isOurs(event) || !(isDragging || isFar)) return
    // Capture the pointer only once the drag has begun: the element that captures it also gets the click
    if (!isDragging) box.setPointerCapture(press.pointerId)
    isDragging = true
    drag.move(event)
  }
  const end = (finish: () => void) => {
    lifetime.abort()
    if (!isDragging) return
    ignoreClick()
    finish()
  }
  window.addEventListener('pointermove', move, { signal })
  window.addEventListener('pointerup', event => isOurs(event) && end(() => drag.drop()), { signal })
  window.addEventListener('pointercancel', event => isOurs(event) && end(() => drag.cancel()), { signal })
  window.addEventListener('keydown', event => leaveByEscape(event, () => end(() => drag.cancel())), {
    capture: true,
    signal,
  })
  move(press)
}

function leaveByEscape(event: KeyboardEvent, leave: () => void): void {
  if (event.key !== 'Escape') return
  event.preventDefault()
  event.stopImmediatePropagation()
  leave()
}

/** Ignores the click that the browser sends right after a drag. */
function ignoreClick(): void {
  const lifetime = new AbortController()
  window.addEventListener('click', event => event.stopPropagation(), { capture: true, signal: lifetime.signal })
  setTimeout(() => lifetime.abort())
}

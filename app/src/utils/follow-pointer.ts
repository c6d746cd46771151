/** What the user does with the pointer between press and release. */
export interface Grip {
  /** Pixels before the press counts as more than a click. */
  readonly slack: number
  move(event: PointerEvent): void
  drop(): void
  /** The user has pressed Escape, or the system has taken the pointer away: nothing has happened. */
  cancel(): void
}

export function followPointer(press: PointerEvent, box: HTMLElement, grip: Grip): void {
  const life = new AbortController()
  const { signal } = life
  let isHeld = false
  const isOurs = (event: PointerEvent) => event.pointerId === press.pointerId
  const move = (event: PointerEvent) => {
    const isFar = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) >= grip.slack
    if (!isOurs(event) || !(isHeld || isFar)) return
    // Only now: whoever has the pointer also gets the click
    if (!isHeld) box.setPointerCapture(press.pointerId)
    isHeld = true
    grip.move(event)
  }
  const end = (finish: () => void) => {
    life.abort()
    if (!isHeld) return
    ignoreClick()
    finish()
  }
  window.addEventListener('pointermove', move, { signal })
  window.addEventListener('pointerup', event => isOurs(event) && end(() => grip.drop()), { signal })
  window.addEventListener('pointercancel', event => isOurs(event) && end(() => grip.cancel()), { signal })
  window.addEventListener('keydown', event => leaveByEscape(event, () => end(() => grip.cancel())), {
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

/** The one that belongs to the release comes in the same turn. */
function ignoreClick(): void {
  const life = new AbortController()
  window.addEventListener('click', event => event.stopPropagation(), { capture: true, signal: life.signal })
  setTimeout(() => life.abort())
}

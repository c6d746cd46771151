/** Nobody has seen by then what the first click did, so the second can't be an answer to it. */
const oneHandMs = 300

/**
 * The second click of a double click counts for nothing: it would take back what the first has done, which viewers would
 * see, or press what has come under the pointer since. Two things may use it: listeners of `dblclick`, and controls with
 * `data-each-click`, whose every press goes one step further. Who presses the same control again after a look at it means
 * it, such as for a face that is on for a moment. Keys are not concerned.
 */
export function takeDoubleClicksForOne(): void {
  let clicked: Element | null = null
  let clickedAt = 0
  const hold = (event: MouseEvent) => {
    const element = event.target as Element
    const control = element.closest('button, .cp-card, [role="button"]')
    const isMeant = event.timeStamp - clickedAt > oneHandMs || element.closest('[data-each-click]')
    if (event.detail < 2) clicked = control
    else if (control !== clicked || (event.type === 'click' && !isMeant)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    if (event.type === 'click') clickedAt = event.timeStamp
  }
  for (const type of ['click', 'dblclick'] as const) window.addEventListener(type, hold, { capture: true })
}

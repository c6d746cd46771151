/** A second click within this time can't be a reaction to what the first click did. */
const doubleClickMs = 300

/**
 * Ignores the second click of a double click: it would undo the first one, visibly for viewers, or hit a button that
 * has just appeared under the pointer. `dblclick` listeners and controls with `data-each-click` still get it. A second
 * click on the same control after 300 ms counts: users switch expressions on for a moment only. Keys are not affected.
 */
export function ignoreSecondClicks(): void {
  let clicked: Element | null = null
  let clickedAt = 0
  const filterClick = (event: MouseEvent) => {
    const element = event.target as Element
    const control = element.closest('button, .cp-card, [role="button"]')
    // For a click on a label's text the browser sends a second event, with the same time, to the label's control
    const isSameClick = event.timeStamp === clickedAt
    const isSlow = event.timeStamp - clickedAt > doubleClickMs
    const isWanted = isSameClick || isSlow || element.closest('[data-each-click]')
    if (event.detail < 2) clicked = control
    else if (control !== clicked || (event.type === 'click' && !isWanted)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    if (event.type === 'click') clickedAt = event.timeStamp
  }
  for (const type of ['click', 'dblclick'] as const) window.addEventListener(type, filterClick, { capture: true })
}

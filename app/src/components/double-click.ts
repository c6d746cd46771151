/**
 * Of clicks that follow each other quickly at one place, the first alone counts. The others would take back what it has
 * done, which viewers would see, or press what has come under the pointer since. Two things may use them: listeners of
 * `dblclick`, and controls with `data-each-click`, whose every press goes one step further. Keys are not concerned.
 */
export function takeDoubleClicksForOne(): void {
  let clicked: Element | null = null
  const hold = (event: MouseEvent) => {
    const element = event.target as Element
    const control = element.closest('button, .cp-card, [role="button"]')
    if (event.detail < 2) clicked = control
    else if (control !== clicked || (event.type === 'click' && !element.closest('[data-each-click]'))) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  for (const type of ['click', 'dblclick'] as const) window.addEventListener(type, hold, { capture: true })
}

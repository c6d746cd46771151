/**
 * The browser's zoom shows a bubble over the buttons of the page, and a slip with the wheel would change the launcher for
 * good. Ctrl and 0 still undo an earlier one.
 */
export function keepBrowserZoomAway(): void {
  let wheel = new AbortController()
  const release = () => wheel.abort()
  window.addEventListener(
    'keydown',
    event => {
      if (event.ctrlKey && ['+', '=', '-'].includes(event.key)) event.preventDefault()
      if (event.key !== 'Control' || event.repeat) return
      release()
      wheel = new AbortController()
      // Only for so long: scrolling has to wait for a listener that may prevent it
      window.addEventListener('wheel', refuseZoom, { passive: false, signal: wheel.signal })
    },
    { capture: true },
  )
  window.addEventListener('keyup', event => event.key === 'Control' && release(), { capture: true })
  window.addEventListener('blur', release)
}

function refuseZoom(event: WheelEvent): void {
  if (event.ctrlKey) event.preventDefault()
}

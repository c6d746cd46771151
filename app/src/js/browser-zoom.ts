/**
 * Prevents the browser's zoom with Ctrl and the mouse wheel, + or -: its bubble covers buttons, and a slip would stay
 * for good. Ctrl+0 still resets an earlier zoom.
 */
export function disableBrowserZoom(): void {
  let wheel = new AbortController()
  const release = () => wheel.abort()
  window.addEventListener(
    'keydown',
    event => {
      if (event.ctrlKey && ['+', '=', '-'].includes(event.key)) event.preventDefault()
      if (event.key !== 'Control' || event.repeat) return
      release()
      wheel = new AbortController()
      // Listen only while Ctrl is pressed: a listener that may prevent scrolling slows it down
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

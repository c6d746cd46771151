export interface Rhythm {
  start(): void
  stop(): void
}

/**
 * Lets something run, such as a poll, while the user can see an element: it starts when the element comes into view and
 * rests while the element, its page or the window is hidden.
 */
export function whileSeen(element: Element, rhythm: Rhythm, owner: AbortSignal | 'window'): void {
  let isInView = false
  const decide = () => (isInView && !document.hidden ? rhythm.start() : rhythm.stop())
  const view = new IntersectionObserver(changes => {
    isInView = changes.at(-1)?.isIntersecting === true
    decide()
  })
  view.observe(element)
  document.addEventListener('visibilitychange', decide, owner === 'window' ? {} : { signal: owner })
  if (owner === 'window') return
  owner.addEventListener('abort', () => {
    view.disconnect()
    rhythm.stop()
  })
}

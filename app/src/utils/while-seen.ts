export interface Activity {
  start(): void
  stop(): void
}

/**
 * Runs something, such as a poll, while the user can see an element. It stops while the element, its page or the window
 * is hidden.
 */
export function whileSeen(element: Element, activity: Activity, owner: AbortSignal | 'window'): void {
  let isInView = false
  const startOrStop = () => (isInView && !document.hidden ? activity.start() : activity.stop())
  const view = new IntersectionObserver(changes => {
    isInView = changes.at(-1)?.isIntersecting === true
    startOrStop()
  })
  view.observe(element)
  document.addEventListener('visibilitychange', startOrStop, owner === 'window' ? {} : { signal: owner })
  if (owner === 'window') return
  owner.addEventListener('abort', () => {
    view.disconnect()
    activity.stop()
  })
}

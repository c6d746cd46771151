/** Calls a function once, when an element comes into view. */
export const inView = {
  calls: new WeakMap<Element, () => void>(),
  observer: undefined as IntersectionObserver | undefined,

  watch(element: Element, call: () => void): void {
    // Watching an element again replaces its earlier function.
    inView.calls.set(element, call)
    inView.observer ??= new IntersectionObserver(entries => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue
        // Unobserving comes first, so the function runs once per `watch` and may itself watch the
        // element again.
        inView.forget(target)
        inView.calls.get(target)?.()
      }
    })
    inView.observer.observe(element)
  },

  forget(element: Element): void {
    inView.observer?.unobserve(element)
  },
}

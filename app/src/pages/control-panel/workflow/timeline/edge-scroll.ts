import { labelWidth, rulerHeight } from './geometry.ts'
import { partOfStep, stepAtEdge } from './scroll-steps.ts'
import type { WorkflowTimelineView } from './timeline.ts'

/** Scrolls on while something is dragged to the edge of the view. */
export class EdgeScroll {
  readonly #timeline: WorkflowTimelineView
  #frame = 0

  constructor(timeline: WorkflowTimelineView) {
    this.#timeline = timeline
  }

  /** `onScroll`: what is dragged lies elsewhere now, although the pointer rests. */
  approach({ clientX, clientY }: PointerEvent, onScroll: () => void): void {
    this.leave()
    const { box } = this.#timeline
    if (!box) return
    const { left, top, right, bottom } = box.getBoundingClientRect()
    // Upwards and downwards only beyond the lanes, or a clip on the lowest one could not be moved along it
    const steps = [stepAtEdge(clientX, left + labelWidth, right, 48), stepAtEdge(clientY, top + rulerHeight, bottom, 0)]
    if (steps.every(step => step === 0)) return
    const since = performance.now()
    this.#frame = requestAnimationFrame(now => {
      const { scrollLeft, scrollTop } = box
      const [x = 0, y = 0] = steps.map(step => partOfStep(step, now - since))
      box.scrollBy(x, y)
      if (box.scrollLeft !== scrollLeft || box.scrollTop !== scrollTop) onScroll()
    })
  }

  leave(): void {
    cancelAnimationFrame(this.#frame)
  }
}

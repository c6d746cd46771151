import { labelWidth, rulerHeight } from './geometry.ts'
import { partOfStep, stepAtEdge } from './scroll-steps.ts'
import type { WorkflowTimelineView } from './timeline.ts'

/** Scrolls the timeline while the user drags something to the edge of the view. */
export class EdgeScroll {
  readonly #timeline: WorkflowTimelineView
  #frame = 0

  constructor(timeline: WorkflowTimelineView) {
    this.#timeline = timeline
  }

  /**
   * Scrolls by one step when the pointer is near an edge. `onScroll` moves what is dragged along with the scrolled
   * content.
   */
  scrollNearEdge({ clientX, clientY }: PointerEvent, onScroll: () => void): void {
    this.stop()
    const { box } = this.#timeline
    if (!box) return
    const { left, top, right, bottom } = box.getBoundingClientRect()
    // Vertically only beyond the lanes: otherwise a clip couldn't be dragged along the lowest lane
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

  stop(): void {
    cancelAnimationFrame(this.#frame)
  }
}
